import { lstat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import { PLACE_FIELDS, type PlaceKind } from '@shared/remote-control/place-fields.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { toRealPath } from '@system/places.ts'
import { whenAnswering } from '../answering-folders.ts'
import { findRepositoryFolder } from '../git/branch-of-folder.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { readBrowsingFolder, requireBrowsable } from './browsing-folder.ts'

const KINDS: ReadonlyMap<string, PlaceKind> = new Map(Object.entries(PLACE_FIELDS))

interface Place {
  field: string
  kind: PlaceKind
  value: string
}
function* listPlaces(value: unknown, field = ''): Generator<Place> {
  if (typeof value === 'string') {
    const kind = KINDS.get(field)
    if (value && kind) yield { field, kind, value }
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

  private async isAllowed({ field, kind, value }: Place): Promise<boolean> {
    if (kind === 'project') {
      const project = listProjects(this.backend.database.documents).find(({ id }) => id === value)
      return !project || (await this.isOpen(project.path))
    }
    if (kind === 'worktree') {
      const path = worktreePathOfEnvId(value)
      // A worktree that no longer exists gives access to nothing.
      return !path || (await isGone(path)) || (await this.isOpen(path))
    }
    // Pages send this setting along when they make a worktree. Only the computer itself can change it.
    const { gitWorktreeParentDirectory } = readSettings(this.backend.database.documents)
    if (field === 'parentDir' && value === gitWorktreeParentDirectory) return true
    const isRelative = kind === 'file' && !isAbsolute(value)
    return isRelative ? !value.split(/[/\\]/).includes('..') : await this.isOpen(value)
  }
  /** Throws if a command would work in a place that devices may not use. */
  async requireOpen(payload: unknown): Promise<void> {
    for (const place of listPlaces(payload))
      if (!(await this.isAllowed(place))) throw new Error('This folder is not open to paired devices.')
  }
}
