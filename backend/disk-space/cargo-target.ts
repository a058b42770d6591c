import { existsSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import type { Task } from '@shared/contract/task-records.ts'
import { isPathInside } from '@shared/paths.ts'
import { whenAnswering } from '../answering-folders.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { findGitFolder } from './git-folder.ts'

/** Below the folder of the profile, by what shares them. */
const FOLDERS = { perProject: 'cargo-targets', perTask: 'task-targets' } as const
export const listSharedCargoTargets = (folder: string): string[] =>
  Object.values(FOLDERS).map(name => join(folder, name, '*'))

const NAME = 'CARGO_TARGET_DIR'
const MAX_GIT_FILE = 4096

/** The same place in the repository's main checkout, of which a worktree is a copy. */
function inMainCheckout(path: string): { path: string; root: string } | null {
  const git = findGitFolder(path)
  if (!git) return null
  const root = dirname(git)
  let link = ''
  try {
    link = String(readPlainFileSync(git, MAX_GIT_FILE) ?? '')
  } catch {}
  const [, main] = /^gitdir: (.+)[/\\]\.git[/\\]worktrees[/\\][^/\\]+$/m.exec(link) ?? []
  return { root, path: main ? join(main, relative(root, path)) : path }
}

/**
 * Lets Cargo build the checkouts of a project, or those of a task, into one folder, if the person wants that: each of their
 * own would take gigabytes.
 */
export async function sharedCargoTarget(
  { database, folder }: Pick<Backend, 'database' | 'folder'>,
  cwd: string,
  findTask: (checkout: string) => Promise<Pick<Task, 'id'> | null>,
): Promise<Record<string, string>> {
  const { diskSpaceSharedCargoTarget: mode = 'off', globalVariables = [] } = readSettings(database.documents)
  // Who names a folder for it means that one.
  if (mode === 'off' || process.env[NAME] || globalVariables.some(({ name }) => name === NAME)) return {}
  await whenAnswering(cwd)
  const place = inMainCheckout(cwd)
  const project = listProjects(database.documents)
    .filter(({ path }) => isPathInside(place?.path ?? cwd, path))
    .toSorted((a, b) => b.path.length - a.path.length)[0]
  if (!project || !existsSync(join(project.path, 'Cargo.toml'))) return {}
  const id = mode === 'perProject' ? project.id : place && (await findTask(place.root))?.id
  return id ? { [NAME]: join(folder, FOLDERS[mode], id) } : {}
}
