import { slugify } from '@shared/agent-ids.ts'
import type { GitLinkedWorktree, GitStatus } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { NO_NAME_YET_LABEL, type ProjectEnv, worktreeEnvLabel } from '@shared/project-envs.ts'
import { type ExplorerTreeNode, PROJECT_CAPTION } from './tree-nodes.ts'

type Env = ProjectEnv<GitLinkedWorktree>

interface EnvNodeBase extends ExplorerTreeNode {
  project: Project
  projectId: string
  children?: readonly EnvNode[]
}
export type EnvNode =
  | (EnvNodeBase & { kind: 'project' })
  | (EnvNodeBase & { kind: 'env'; env: Env })
  /** The place where a new worktree is named, and what offers that place. */
  | (EnvNodeBase & { kind: 'create' | 'add' })

export function envRowId(projectId: string, envId: string): string {
  return `${projectId}:envs:${envId}`
}

interface Source {
  projects: readonly Project[]
  /** Without them there is only the first project to show. */
  hasProjectRows: boolean
  envsOf: (projectId: string) => readonly Env[]
  checkoutOf: (projectId: string) => GitStatus | null | undefined
  /** The project for which a worktree is being named. */
  creatingProjectId: string | null
  /** Ends with a row that makes a worktree, for where nothing else offers it. */
  offersCreation: boolean
}

/** What the environments panel lists. */
export function buildEnvNodes(source: Source): readonly EnvNode[] {
  const { projects, hasProjectRows, creatingProjectId } = source
  function childrenOf(project: Project): EnvNode[] {
    const base = { project, projectId: project.id, label: 'New worktree…' }
    const nodes: EnvNode[] = source.envsOf(project.id).map(env => ({
      ...base,
      id: envRowId(project.id, env.id),
      kind: 'env',
      label: describeEnv(env, source.checkoutOf(project.id)).label,
      env,
    }))
    if (creatingProjectId === project.id) nodes.push({ ...base, id: `${project.id}:create`, kind: 'create' })
    else if (source.offersCreation) nodes.push({ ...base, id: `${project.id}:add`, kind: 'add' })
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
  /** The label stands for a name that is still to come. */
  placeholder: boolean
}

/** How an environment is named, with its branch where the name doesn't tell it. */
export function describeEnv(env: Env, checkout: GitStatus | null | undefined): EnvLabel {
  const { label, worktree } = env
  if (!worktree) return { label, subtitle: checkout?.branch ?? null, placeholder: false }
  if (worktree.awaitingName && !worktree.displayName?.trim())
    return { label: NO_NAME_YET_LABEL, subtitle: label, placeholder: true }
  const branch = worktree.branch && worktreeEnvLabel({ ...worktree, displayName: null })
  // A branch is called after the name that its worktree was made with.
  const isTold = !branch || branch === label || branch.startsWith(slugify(label) || ' ')
  return { label, subtitle: isTold ? null : branch, placeholder: false }
}

/** Everything that is known of it, a line each. */
export function describeEnvFully(
  env: Env,
  project: Pick<Project, 'name'>,
  checkout: GitStatus | null | undefined,
): string {
  const { worktree, rootPath } = env
  const branch = worktree ? worktree.branch : checkout?.branch
  const { ahead = 0, behind = 0 } = worktree ? {} : (checkout ?? {})
  const state = [
    branch && (worktree?.targetBranch ? `${branch} → ${worktree.targetBranch}` : branch),
    (worktree ?? checkout)?.dirty && 'uncommitted changes',
    ahead && `${ahead} ahead`,
    behind && `${behind} behind`,
  ]
  return [
    describeEnv(env, checkout).label,
    `${worktree ? 'Worktree' : 'Local checkout'} · ${project.name}`,
    state.filter(Boolean).join(' · '),
    rootPath,
  ]
    .filter(Boolean)
    .join('\n')
}
