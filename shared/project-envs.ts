import { withoutTrailingSeparators } from './paths.ts'
import { mapRecord } from './value-coercers.ts'

/** Id of the project's own checkout. All other environments are worktrees. */
export const LOCAL_ENV_ID = 'local'
const WORKTREE_PREFIX = 'wt:'
/** Prefix of the branches that the application creates for worktrees. They are deleted with their worktree. */
export const OWN_BRANCHES = 'velmora/'
export const NO_NAME_YET_LABEL = 'No name yet'

/** The fields of a worktree that environments use. */
export interface EnvWorktree {
  path: string
  /** Whether the worktree's folder is missing. */
  prunable?: boolean
  /** The project's folder within the worktree. */
  folder: string
  branch: string | null
  displayName: string | null
  threadId: string | null
  pullRequest: number | null
}
/** A checkout in which a project can be worked on. */
export interface ProjectEnv<W extends EnvWorktree = EnvWorktree> {
  id: string
  projectId: string
  kind: 'local' | 'worktree'
  rootPath: string
  label: string
  worktree: W | null
}

export function worktreeEnvId(path: string): string {
  return WORKTREE_PREFIX + path
}
export function worktreePathOfEnvId(id: string | null | undefined): string | null {
  return id?.startsWith(WORKTREE_PREFIX) ? id.slice(WORKTREE_PREFIX.length) || null : null
}
export function isLocalEnvId(id: string | null | undefined): boolean {
  const name = id?.trim()
  return !name || name === LOCAL_ENV_ID
}
/** Extends a key by the environment, so that each environment has its own. */
export function envScopedKey(key: string, envId: string | null | undefined): string {
  return isLocalEnvId(envId) ? key : `${key}@env:${envId!.trim()}`
}

/** Moves a path below another root. Paths outside of the first root stay unchanged. */
export function rebasePath(path: string, from: string, to: string): string {
  const root = withoutTrailingSeparators(from)
  if (path === root || path === from) return to
  const separator = ['/', '\\'].find(candidate => path.startsWith(root + candidate))
  return separator
    ? withoutTrailingSeparators(to) + separator + path.slice(root.length + separator.length)
    : path
}

export const isOwnBranch = (branch: string): boolean => branch.startsWith(OWN_BRANCHES)
/**
 * Tells if the application has made a worktree. One for a pull request is on a branch of others, and any worktree may be by now; but
 * only for its own does the application remember a target branch.
 */
export const isOwnWorktree = (worktree: { branch: string | null; targetBranch: string | null }): boolean =>
  worktree.targetBranch !== null || (worktree.branch !== null && isOwnBranch(worktree.branch))
/** The branch without the application's prefix. Lists of branches show the full name, which also works in a terminal. */
export const branchLabel = (branch: string): string =>
  isOwnBranch(branch) ? branch.slice(OWN_BRANCHES.length) : branch
export function worktreeEnvLabel({ displayName, branch, path }: EnvWorktree): string {
  if (displayName?.trim()) return displayName.trim()
  if (branch) return branchLabel(branch)
  return path.split(/[/\\]/).findLast(Boolean) ?? path
}
/** The worktree's title: its own name, or else that of the thread for which it was created. */
export const worktreeTitle = (worktree: EnvWorktree, threadTitle: string | null | undefined): string =>
  worktree.displayName?.trim() || threadTitle || worktreeEnvLabel(worktree)
export function listProjectEnvs<W extends EnvWorktree>(
  project: { id: string; path: string },
  worktrees: readonly W[] = [],
): ProjectEnv<W>[] {
  const local: ProjectEnv<W> = {
    id: LOCAL_ENV_ID,
    projectId: project.id,
    kind: 'local',
    rootPath: project.path,
    label: 'Local',
    worktree: null,
  }
  const linked = worktrees.map((worktree): ProjectEnv<W> => ({
    id: worktreeEnvId(worktree.path),
    projectId: project.id,
    kind: 'worktree',
    rootPath: worktree.folder,
    label: worktreeEnvLabel(worktree),
    worktree,
  }))
  return [local, ...linked]
}
export function envIcon({ kind, worktree }: Pick<ProjectEnv, 'kind' | 'worktree'>): string {
  if (kind === 'local') return 'lucide:laptop'
  if (worktree?.pullRequest) return 'lucide:git-pull-request'
  return worktree?.threadId ? 'lucide:bot' : 'lucide:split'
}
export function findEnv<E extends ProjectEnv>(
  envs: readonly E[],
  envId: string | null | undefined,
): E | null {
  return envs.find(env => (isLocalEnvId(envId) ? env.kind === 'local' : env.id === envId)) ?? null
}

/** Reads the active environment of each project. Only those other than the local one are listed; null if there are none. */
export function normalizeActiveEnvMap(raw: unknown): Record<string, string> | null {
  const map = mapRecord(raw, id => (typeof id === 'string' && !isLocalEnvId(id) ? id : undefined))
  return Object.keys(map).length ? map : null
}

export type EnvironmentsUi = 'sidePane' | 'explorer' | 'both'
export const ENVIRONMENTS_UI_OPTIONS: readonly { label: string; value: EnvironmentsUi }[] = [
  { label: 'Workspace side pane', value: 'sidePane' },
  { label: 'Explorer panel', value: 'explorer' },
  { label: 'Both', value: 'both' },
]
export function envsShowInSidePane(placement: EnvironmentsUi): boolean {
  return placement !== 'explorer'
}
export function envsShowInExplorer(placement: EnvironmentsUi): boolean {
  return placement !== 'sidePane'
}

/** The short name of an environment: "Local", or the name of the worktree's folder. */
export function envShortLabel(envId: string): string {
  const path = worktreePathOfEnvId(envId)
  return path?.split(/[\\/]/).findLast(Boolean) ?? 'Local'
}
export interface ResolvedEnv<E extends ProjectEnv = ProjectEnv> {
  envId: string
  env: E | null
  label: string
  branch: string | null
  missing: boolean
}
/** The environment with this id. `listed` means that the worktrees were read, so a missing one no longer exists. */
export function resolvePaneEnv<E extends ProjectEnv>(
  envId: string | null | undefined,
  envs: readonly E[],
  listed: boolean,
): ResolvedEnv<E> | null {
  if (!envId) return null
  const isLocal = isLocalEnvId(envId)
  const found = envs.find(({ id }) => (isLocal ? isLocalEnvId(id) : id === envId)) ?? null
  const isGone = listed && !isLocal && (!found || !!found.worktree?.prunable)
  return {
    envId,
    env: isGone ? null : found,
    label: found?.label ?? envShortLabel(envId),
    branch: found?.worktree?.branch ?? null,
    missing: isGone,
  }
}
