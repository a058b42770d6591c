import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import type { Worktree } from './run-context.ts'
import type { Invoke } from '../service.ts'

/** Finds the worktree of a project in which a folder lies. That may also be the project's own folder. */
export async function findWorktreeAt(
  invoke: Invoke,
  { id: projectId, path }: Pick<Project, 'id' | 'path'>,
  folder: string,
): Promise<Worktree | undefined> {
  if (folder === path) return { projectId, folder }
  // `list_git_worktrees` fails outside of a repository.
  if (!(await invoke('get_git_status', { cwd: path }))) return undefined
  const around = (await invoke('list_git_worktrees', { cwd: path })).filter(known =>
    isPathInside(folder, known.path),
  )
  // A worktree may lie inside another one.
  const [worktree] = around.toSorted((one, other) => other.path.length - one.path.length)
  return worktree && { projectId, folder: worktree.folder ?? folder }
}
