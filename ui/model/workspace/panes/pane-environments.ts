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
import { isGitFolderBinding, isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import type {
  CustomScriptBinding,
  PaneBinding,
  ScriptBinding,
  ShellBinding,
} from '@shared/workspace/pane-binding-types.ts'

type EnvPlace = Pick<ProjectEnv, 'id' | 'rootPath'>

export interface EnvLocation {
  projectId: string
  envId: string
  rootPath: string
}
export function isSameEnvLocation(a: EnvLocation | null, b: EnvLocation | null): boolean {
  return a !== null && b !== null && a.projectId === b.projectId && a.envId === b.envId
}

/** The innermost environment that contains a folder. */
export const findEnvOfFolder = <E extends EnvPlace>(envs: readonly E[], folder: string): E | undefined =>
  envs
    .filter(({ rootPath }) => isPathInside(folder, rootPath))
    .toSorted((a, b) => b.rootPath.length - a.rootPath.length)[0]

/** The environment that a binding refers to. For threads and git panes, it is found by their folder. */
export function getBindingEnvId(binding: PaneBinding | null, envs: readonly EnvPlace[] = []): string {
  const isOfFolder = binding?.kind === 'ai' || isGitFolderBinding(binding)
  if (isOfFolder && binding.cwd && envs.length)
    return findEnvOfFolder(envs, binding.cwd)?.id ?? worktreeEnvId(binding.cwd)
  if (binding?.kind === 'gitWorktree') return worktreeEnvId(binding.worktreePath)
  return (binding && 'envId' in binding && binding.envId) || LOCAL_ENV_ID
}
/** The environment of a pane's binding, or that of its tab if the binding has none. */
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
/** Whether the pane's content depends on the environment. That of an automation or a task doesn't. */
export const followsEnv = (binding: PaneBinding | null): boolean =>
  binding?.kind === 'ai' || isTerminalBinding(binding) || isGitFolderBinding(binding)

/** Changes a binding to another environment of its project. `roots` are the folders of all present and former environments. */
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
  // Environments may be nested: the innermost root is the one that the folder belongs to.
  const move = (path: string) => {
    const root = [rootPath, ...roots]
      .filter(known => isPathInside(path, known))
      .toSorted((a, b) => b.length - a.length)[0]
    return root ? rebasePath(path, root, rootPath) : path
  }
  if (binding.kind === 'script') return applyEnvToBinding(binding, env)
  if (isTerminalBinding(binding)) return applyEnvToBinding({ ...binding, cwd: move(binding.cwd) }, env)
  return isGitFolderBinding(binding) ? { ...binding, cwd: move(binding.cwd) } : binding
}

/**
 * Moves a pane to another environment. Its binding is kept in `envBindings` and restored when the pane returns. AI threads stay
 * in their environment.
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
