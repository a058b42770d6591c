import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import {
  isLocalEnvId,
  LOCAL_ENV_ID,
  type ProjectEnv,
  rebasePath,
  worktreeEnvId,
} from '@shared/project-envs.ts'
import { bindLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import type {
  CustomScriptBinding,
  PaneBinding,
  ScriptBinding,
  ShellBinding,
} from '@shared/workspace/pane-binding-types.ts'

type EnvPlace = Pick<ProjectEnv, 'id' | 'rootPath'>

/** The environment in which a pane works. */
export interface EnvLocation {
  projectId: string
  envId: string
  rootPath: string
}
export function isSameEnvLocation(a: EnvLocation | null, b: EnvLocation | null): boolean {
  return a !== null && b !== null && a.projectId === b.projectId && a.envId === b.envId
}

/** The environment in which a folder lies; several may lie in one another. */
export const findEnvOfFolder = <E extends EnvPlace>(envs: readonly E[], folder: string): E | undefined =>
  envs
    .filter(({ rootPath }) => isPathInside(folder, rootPath))
    .toSorted((a, b) => b.rootPath.length - a.rootPath.length)[0]

/** The environment that a binding names itself; a thread tells it by its folder, if those of the project are given. */
export function getBindingEnvId(binding: PaneBinding | null, envs: readonly EnvPlace[] = []): string {
  if (binding?.kind === 'ai' && binding.cwd && envs.length)
    return findEnvOfFolder(envs, binding.cwd)?.id ?? worktreeEnvId(binding.cwd)
  if (binding?.kind === 'gitWorktree') return worktreeEnvId(binding.worktreePath)
  return (binding && 'envId' in binding && binding.envId) || LOCAL_ENV_ID
}
/** Where a pane of a tab works: where it was pinned, or else where the tab shows its project. */
export function getPaneEnvId(
  leaf: LayoutLeaf,
  tab: Pick<WorkspaceTab, 'activeEnvByProject'> | undefined,
  projectId: string,
  envs: readonly EnvPlace[],
): string {
  if (leaf.binding?.kind === 'ai') return getBindingEnvId(leaf.binding, envs)
  return leaf.pinnedEnvId ?? tab?.activeEnvByProject?.[projectId] ?? LOCAL_ENV_ID
}

function applyEnvToBinding(
  binding: ScriptBinding | ShellBinding | CustomScriptBinding,
  { id, rootPath }: EnvPlace,
): PaneBinding {
  const { envId: _, ...rest } = binding
  if (rest.kind !== 'script') return isLocalEnvId(id) ? rest : { ...rest, envId: id }
  const { envRootPath: __, ...script } = rest
  return isLocalEnvId(id) ? script : { ...script, envId: id, envRootPath: rootPath }
}
const FOLLOWING_GIT: ReadonlySet<string> = new Set([
  'gitCommit',
  'gitCommitDiff',
  'gitCommitGraph',
  'gitRefDiff',
  'gitFileHistory',
  'gitBlame',
])
/** Whether a pane shows something else when its tab is in another environment. An automation or a task doesn't. */
export const followsEnv = (binding: PaneBinding | null): boolean =>
  binding?.kind === 'ai' ||
  isTerminalBinding(binding) ||
  (binding !== null && FOLLOWING_GIT.has(binding.kind))

/** Whose content a pane shows: what was opened for a worktree's folder shows that one, wherever its tab is. */
export function getShownEnvId(...[leaf, tab, projectId, envs]: Parameters<typeof getPaneEnvId>): string {
  const { binding } = leaf
  const isOfFolder = binding && FOLLOWING_GIT.has(binding.kind) && 'cwd' in binding
  const shown = isOfFolder && findEnvOfFolder(envs, binding.cwd)
  return shown && !isLocalEnvId(shown.id) ? shown.id : getPaneEnvId(leaf, tab, projectId, envs)
}

/** The same thing in another environment of its project; `roots` are the folders of all that the project has or had. */
export function retargetBindingToEnv<B extends PaneBinding>(
  binding: B,
  env: EnvPlace,
  roots: readonly string[],
): B
export function retargetBindingToEnv(
  binding: PaneBinding,
  env: EnvPlace,
  roots: readonly string[],
): PaneBinding {
  const { rootPath } = env
  // One environment may lie inside another: the nearest root is the one that a folder belongs to.
  const move = (path: string) => {
    const root = [rootPath, ...roots]
      .filter(known => isPathInside(path, known))
      .toSorted((a, b) => b.length - a.length)[0]
    return root ? rebasePath(path, root, rootPath) : path
  }
  switch (binding.kind) {
    case 'script':
      return applyEnvToBinding(binding, env)
    case 'shell':
    case 'customScript':
      return applyEnvToBinding({ ...binding, cwd: move(binding.cwd) }, env)
    case 'gitCommit':
    case 'gitCommitDiff':
    case 'gitCommitGraph':
    case 'gitRefDiff':
    case 'gitFileHistory':
    case 'gitBlame':
      return { ...binding, cwd: move(binding.cwd) }
    default:
      return binding
  }
}

/**
 * Lets a pane show the same in another environment. What it showed is kept under the environment that it leaves, and is
 * there again when the pane comes back. A thread stays where it works.
 */
export function switchLeafEnv(
  leaf: LayoutLeaf,
  fromEnvId: string,
  env: EnvPlace,
  roots: readonly string[],
): LayoutLeaf {
  const { binding } = leaf
  if (!binding || binding.kind === 'ai' || fromEnvId === env.id) return leaf
  const { [env.id]: parked = binding, ...others } = { ...leaf.envBindings, [fromEnvId]: binding }
  return { ...bindLeaf(leaf, retargetBindingToEnv(parked, env, roots)), envBindings: others }
}
