import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { DiskPreflight } from '@shared/contract/disk-space.ts'
import type { Task } from '@shared/contract/task-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { whenAnswering } from '../answering-folders.ts'
import { effectiveCopyPatterns } from '../git/worktrees/copy-patterns.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { findGitFolder } from '../workspace/git-folder.ts'
import { findProjectAround } from '../workspace/project-around.ts'

/** Folders in Orvo's data folder in which Cargo builds for several checkouts. */
const FOLDERS = { perProject: 'cargo-targets', perTask: 'task-targets' } as const
export const listSharedCargoTargets = (folder: string): string[] =>
  Object.values(FOLDERS).map(name => join(folder, name, '*'))

const NAME = 'CARGO_TARGET_DIR'
const isSetByPerson = ({ globalVariables = [] }: Partial<AppSettings>) =>
  !!process.env[NAME] || globalVariables.some(({ name }) => name === NAME)

/**
 * Returns an environment variable that lets Cargo build all checkouts of a project, or of a task, into one folder. That is done
 * if the person chose so, because otherwise each checkout would take gigabytes.
 */
export async function sharedCargoTarget(
  { database, folder }: Pick<Backend, 'database' | 'folder'>,
  cwd: string,
  findTask: (checkout: string) => Promise<Pick<Task, 'id'> | null>,
): Promise<Record<string, string>> {
  const settings = readSettings(database.documents)
  const { diskSpaceSharedCargoTarget: mode = 'off' } = settings
  if (mode === 'off' || isSetByPerson(settings)) return {}
  await whenAnswering(cwd)
  const project = findProjectAround(database.documents, cwd)
  if (!project || !existsSync(join(project.path, 'Cargo.toml'))) return {}
  const git = findGitFolder(cwd)
  const id = mode === 'perProject' ? project.id : git && (await findTask(dirname(git)))?.id
  return id ? { [NAME]: join(folder, FOLDERS[mode], id) } : {}
}

/** Tells what Cargo finds in a new worktree of a project. Undefined if it builds in a folder that other checkouts use, too. */
export function newTargetMode(
  settings: Partial<AppSettings>,
  projectId: string,
): DiskPreflight['targetMode'] {
  const { diskSpaceSharedCargoTarget: mode = 'off', gitWorktreeCopyPatterns } = settings
  if (mode === 'perProject' || isSetByPerson(settings)) return undefined
  const copies = effectiveCopyPatterns(gitWorktreeCopyPatterns, projectId)
  const last = copies.findLast(pattern => /(^|[!/])target(\/|$)/.test(pattern)) ?? '!'
  return mode === 'off' && !last.startsWith('!') ? 'seed' : 'empty'
}
