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

/** The environment that a binding names itself; threads and changes tell it by their folder, if `envs` are given. */
export function getBindingEnvId(binding: PaneBinding | null, envs: readonly EnvPlace[] = []): string {
  const isOfFolder = binding?.kind === 'ai' || isFollowingGit(binding)
  if (isOfFolder && binding.cwd && envs.length)
    return findEnvOfFolder(envs, binding.cwd)?.id ?? worktreeEnvId(binding.cwd)
  if (binding?.kind === 'gitWorktree') return worktreeEnvId(binding.worktreePath)
  return (binding && 'envId' in binding && binding.envId) || LOCAL_ENV_ID
}
/** Where a pane works is told by what it shows. One that belongs to no environment goes with its tab. */
export function getPaneEnvId(
  leaf: LayoutLeaf,
  tab: Pick<WorkspaceTab, 'activeEnvByProject'> | undefined,
  projectId: string,
  envs: readonly EnvPlace[],
): string {
  const own = getBindingEnvId(leaf.binding, envs)
  if (followsEnv(leaf.binding) || !isLocalEnvId(own)) return own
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
const FOLLOWING_GIT = [
  'gitCommit',
  'gitCommitDiff',
  'gitCommitGraph',
  'gitRefDiff',
  'gitFileHistory',
  'gitBlame',
] as const
type FollowingGitBinding = Extract<PaneBinding, { kind: (typeof FOLLOWING_GIT)[number] }>
const isFollowingGit = (binding: PaneBinding | null): binding is FollowingGitBinding =>
  FOLLOWING_GIT.some(kind => kind === binding?.kind)
/** Whether a pane shows something else in another environment. An automation or a task doesn't. */
export const followsEnv = (binding: PaneBinding | null): boolean =>
  binding?.kind === 'ai' || isTerminalBinding(binding) || isFollowingGit(binding)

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
