import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Task } from '@shared/contract/task-records.ts'
import { whenAnswering } from '../answering-folders.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { findGitFolder } from '../workspace/git-folder.ts'
import { findProjectAround } from '../workspace/project-around.ts'

/** Folders of shared build output in the profile. */
const FOLDERS = { perProject: 'cargo-targets', perTask: 'task-targets' } as const
export const listSharedCargoTargets = (folder: string): string[] =>
  Object.values(FOLDERS).map(name => join(folder, name, '*'))

const NAME = 'CARGO_TARGET_DIR'

/**
 * Lets Cargo build all checkouts of a project, or of a task, into one folder if the person chose so, because each of them would
 * take gigabytes.
 */
export async function sharedCargoTarget(
  { database, folder }: Pick<Backend, 'database' | 'folder'>,
  cwd: string,
  findTask: (checkout: string) => Promise<Pick<Task, 'id'> | null>,
): Promise<Record<string, string>> {
  const { diskSpaceSharedCargoTarget: mode = 'off', globalVariables = [] } = readSettings(database.documents)
  // The person's own `CARGO_TARGET_DIR` takes precedence.
  if (mode === 'off' || process.env[NAME] || globalVariables.some(({ name }) => name === NAME)) return {}
  await whenAnswering(cwd)
  const project = findProjectAround(database.documents, cwd)
  if (!project || !existsSync(join(project.path, 'Cargo.toml'))) return {}
  const git = findGitFolder(cwd)
  const id = mode === 'perProject' ? project.id : git && (await findTask(dirname(git)))?.id
  return id ? { [NAME]: join(folder, FOLDERS[mode], id) } : {}
}
