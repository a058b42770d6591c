import { nameFromTitle } from '@shared/branch-words.ts'
import type { GitLinkedWorktree, GitStatus } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { NO_NAME_YET_LABEL, type ProjectEnv, worktreeEnvLabel } from '@shared/project-envs.ts'
import { type ExplorerTreeNode, PROJECT_CAPTION } from './tree-nodes.ts'

type Env = ProjectEnv<GitLinkedWorktree>

interface EnvNodeBase extends ExplorerTreeNode {
  project: Project
  projectId: string
  children?: readonly EnvTreeNode[]
}
export type EnvTreeNode =
  | (EnvNodeBase & { kind: 'project' })
  | (EnvNodeBase & { kind: 'env'; env: Env })
  /** Input row for the name of a new worktree. */
  | (EnvNodeBase & { kind: 'create' })

export function envRowId(projectId: string, envId: string): string {
  return `${projectId}:envs:${envId}`
}

interface Source {
  projects: readonly Project[]
  /** False in the space of a single project. */
  hasProjectRows: boolean
  envsOf: (projectId: string) => readonly Env[]
  checkoutOf: (projectId: string) => GitStatus | null | undefined
  threadTitleOf: (threadId: string | null | undefined) => string | null
  /** The project for which a new worktree is being named. */
  creatingProjectId: string | null
}

export function buildEnvNodes(source: Source): readonly EnvTreeNode[] {
  const { projects, hasProjectRows, creatingProjectId } = source
  function childrenOf(project: Project): EnvTreeNode[] {
    const base = { project, projectId: project.id, label: 'New worktree' }
    const nodes: EnvTreeNode[] = source.envsOf(project.id).map(env => ({
      ...base,
      id: envRowId(project.id, env.id),
      kind: 'env',
      label: describeEnv(env, {
        checkout: source.checkoutOf(project.id),
        threadTitle: source.threadTitleOf(env.worktree?.threadId),
      }).label,
      env,
    }))
    if (creatingProjectId === project.id) nodes.push({ ...base, id: `${project.id}:create`, kind: 'create' })
    return nodes
  }
  if (!hasProjectRows) return projects.slice(0, 1).flatMap(childrenOf)
  return projects.map(project => ({
    id: project.id,
    kind: 'project',
    label: project.name,
    project,
    projectId: project.id,
    defaultExpanded: true,
    ui: PROJECT_CAPTION,
    children: childrenOf(project),
  }))
}

export interface EnvLabel {
  label: string
  subtitle: string | null
  /** The label is a placeholder until the worktree has a name. */
  placeholder: boolean
}

/** Name of an environment, with its branch as subtitle if the name doesn't contain it. */
export function describeEnv(
  env: Env,
  {
    checkout,
    threadTitle,
  }: {
    checkout?: GitStatus | null
    threadTitle?: string | null
  } = {},
): EnvLabel {
  const { label, worktree } = env
  if (!worktree) return { label, subtitle: checkout?.branch ?? null, placeholder: false }
  const isNamed = !!worktree.displayName?.trim()
  if (!isNamed && threadTitle) return { label: threadTitle, subtitle: label, placeholder: false }
  if (!isNamed && worktree.awaitingName)
    return { label: NO_NAME_YET_LABEL, subtitle: label, placeholder: true }
  const branch = worktree.branch && worktreeEnvLabel({ ...worktree, displayName: null })
  // Most branches have the name of their worktree. It isn't repeated as the subtitle.
  const isTold = !branch || branch === label || branch.startsWith(nameFromTitle(label) || ' ')
  return { label, subtitle: isTold ? null : branch, placeholder: false }
}
