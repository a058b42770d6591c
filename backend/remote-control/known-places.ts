import { lstat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { toRealPath } from '@system/places.ts'
import { whenAnswering } from '../answering-folders.ts'
import { findRepositoryFolder } from '../git/branch-of-folder.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { readBrowsingFolder, requireBrowsable } from './browsing-folder.ts'

/** Names of fields that contain the path of a folder. */
const FOLDERS = new Set([
  'assignedCwds',
  'checkoutPath',
  'cwd',
  'envRootPath',
  'parentDir',
  'projectCwd',
  'projectRoot',
  'projectRootPath',
  'roots',
  'worktreePath',
  'worktreePaths',
])
/** Names of fields that contain the path of a file. It is usually relative to a folder that another field contains. */
const FILES = new Set(['path', 'paths', 'previousPath'])
/** Name of the field that contains the folder of a worktree. If that folder no longer exists, the path does no harm. */
const ENVIRONMENT = 'envId'
/** Name of the field that contains the id of a project. The command works in that project's folder. */
const PROJECT = 'projectId'

type Named = readonly [field: string, value: string]
function* listPlaces(value: unknown, field = ''): Generator<Named> {
  if (typeof value === 'string') {
    if (value && (field === ENVIRONMENT || field === PROJECT || FOLDERS.has(field) || FILES.has(field)))
      yield [field, value]
  } else if (Array.isArray(value)) for (const one of value) yield* listPlaces(one, field)
  else if (isPlainRecord(value)) {
    // Leaves out the text of an editor, which is only shown.
    for (const [key, one] of Object.entries(value)) if (key !== 'document') yield* listPlaces(one, key)
  }
}
const isGone = (path: string) =>
  lstat(path).then(
    () => false,
    () => true,
  )

/**
 * Knows which folders paired devices may use. These are projects, their worktrees, and everything in the folder that the person
 * has opened for browsing.
 */
export class KnownPlaces {
  constructor(private readonly backend: Backend) {}

  async requireBrowsable(path: string): Promise<void> {
    await whenAnswering(path)
    requireBrowsable(this.backend.database.documents, toRealPath(path))
  }
  /** Tells if devices may use a place. What counts is where the path really leads at this moment. */
  async isOpen(path: string): Promise<boolean> {
    if (!isAbsolute(path)) return false
    await whenAnswering(path)
    const real = toRealPath(path)
    const { documents } = this.backend.database
    const open = [
      // A project's path was real when the person chose it. It isn't resolved again: a device could check out a branch in which the
      // folder is a link, and would get whatever that leads to.
      ...listProjects(documents).map(project => project.path),
      ...['ai-attachments', 'library'].map(name => toRealPath(join(this.backend.folder, name))),
      ...[readBrowsingFolder(documents)].filter(folder => folder !== null),
    ]
    // A worktree is open if its repository is in an open folder.
    const repository = findRepositoryFolder(real)
    return open.some(folder => isPathInside(real, folder) || isPathInside(repository, folder))
  }

  private async isAllowed(field: string, value: string): Promise<boolean> {
    if (field === PROJECT) {
      const project = listProjects(this.backend.database.documents).find(({ id }) => id === value)
      return !project || (await this.isOpen(project.path))
    }
    if (field === ENVIRONMENT) {
      const path = worktreePathOfEnvId(value)
      return !path || (await isGone(path)) || (await this.isOpen(path))
    }
    // Pages send this setting along when they make a worktree. Only the computer itself can change it.
    const { gitWorktreeParentDirectory } = readSettings(this.backend.database.documents)
    if (field === 'parentDir' && value === gitWorktreeParentDirectory) return true
    const isRelative = FILES.has(field) && !isAbsolute(value)
    return isRelative ? !value.split(/[/\\]/).includes('..') : await this.isOpen(value)
  }
  /** Throws if a command would work in a place that devices may not use. */
  async requireOpen(payload: unknown): Promise<void> {
    for (const [field, value] of listPlaces(payload))
      if (!(await this.isAllowed(field, value))) throw new Error('This folder is not open to paired devices.')
  }
}
