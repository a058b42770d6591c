import { slugify } from '@shared/agent-ids.ts'
import type { GitLinkedWorktree, GitStatus } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { NO_NAME_YET_LABEL, type ProjectEnv, worktreeEnvLabel } from '@shared/project-envs.ts'

type Env = ProjectEnv<GitLinkedWorktree>

export type EnvRow = {
  id: string
  /** The project's own row is 0; where one project is shown alone, what lies in it is. */
  depth: number
  project: Project
} & (
  | { kind: 'project'; expanded: boolean }
  | { kind: 'env'; env: Env }
  /** The place where a new worktree is named. */
  | { kind: 'create' }
  /** Offers that place. */
  | { kind: 'add' }
)

export function envRowId(projectId: string, envId: string): string {
  return `${projectId}:envs:${envId}`
}

interface Source {
  projects: readonly Project[]
  /** Without them there is only the first project to show. */
  hasProjectRows: boolean
  collapsedProjectIds: readonly string[]
  envsOf: (projectId: string) => readonly Env[]
  /** The project for which a worktree is being named. */
  creatingProjectId: string | null
  /** Ends with a row that makes a worktree, for where nothing else offers it. */
  offersCreation: boolean
}

/** The rows of the environments from top to bottom, without those inside closed ones. */
export function buildEnvRows(source: Source): EnvRow[] {
  const { projects, hasProjectRows, collapsedProjectIds, creatingProjectId } = source
  const shown = hasProjectRows ? projects : projects.slice(0, 1)
  return shown.flatMap(project => {
    const depth = hasProjectRows ? 1 : 0
    const expanded = !hasProjectRows || !collapsedProjectIds.includes(project.id)
    const rows: EnvRow[] = hasProjectRows
      ? [{ id: project.id, kind: 'project', depth: 0, project, expanded }]
      : []
    if (expanded)
      for (const env of source.envsOf(project.id))
        rows.push({ id: envRowId(project.id, env.id), kind: 'env', depth, project, env })
    if (expanded && creatingProjectId === project.id)
      rows.push({ id: `${project.id}:create`, kind: 'create', depth, project })
    else if (source.offersCreation) rows.push({ id: `${project.id}:add`, kind: 'add', depth, project })
    return rows
  })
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
