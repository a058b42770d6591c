import { realpath } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { findRepository } from '../git/repository.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'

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
const KNOWN_MS = 60_000

type Named = readonly [field: string, path: string]
function* listPaths(value: unknown, field = ''): Generator<Named> {
  if (typeof value === 'string') {
    const name = field === ENVIRONMENT ? worktreePathOfEnvId(value) : value
    if (name && (field === ENVIRONMENT || FOLDERS.has(field) || FILES.has(field))) yield [field, name]
  } else if (Array.isArray(value)) for (const one of value) yield* listPaths(one, field)
  else if (isPlainRecord(value)) {
    // Leaves out the text of an editor, which is only shown.
    for (const [key, one] of Object.entries(value)) if (key !== 'document') yield* listPaths(one, key)
  }
}

const resolveLinks = (path: string) => realpath(path).catch(() => null)

/**
 * Knows which folders paired devices may use. These are projects, their worktrees, and everything in the folder that the person
 * has opened for browsing.
 */
export class KnownPlaces {
  private readonly known = new Map<string, number>()
  /** The projects and settings to which `known` belongs. */
  private rules: readonly unknown[] = []

  constructor(private readonly backend: Backend) {}

  /** Tells if a path is in the folder that the person has opened for browsing. Links are followed first. */
  async isBrowsable(path: string): Promise<boolean> {
    const { remoteControlBaseDirectory } = readSettings(this.backend.database.documents)
    if (!remoteControlBaseDirectory || !isAbsolute(path)) return false
    const [base, real] = await Promise.all([resolveLinks(remoteControlBaseDirectory), resolveLinks(path)])
    return !!base && !!real && isPathInside(real, base)
  }
  private async isKnown(path: string): Promise<boolean> {
    const real = isAbsolute(path) ? await resolveLinks(path) : null
    if (!real) return false
    const { documents } = this.backend.database
    const rules = [documents.list('project'), documents.get('settings', 'app')]
    // If projects or settings have changed, everything is checked again.
    if (rules.some((rule, index) => rule !== this.rules[index])) {
      this.known.clear()
      this.rules = rules
    }
    if ((this.known.get(real) ?? 0) > performance.now()) return true
    const roots = listProjects(documents).map(project => project.path)
    const own = [...roots, ...['ai-attachments', 'library'].map(name => join(this.backend.folder, name))]
    const places = (await Promise.all(own.map(resolveLinks))).filter(place => place !== null)
    const isKnown =
      places.some(place => isPathInside(real, place)) ||
      (await this.isBrowsable(real)) ||
      (await this.isWorktree(real, places))
    if (isKnown) this.known.set(real, performance.now() + KNOWN_MS)
    return isKnown
  }
  /** Tells if a folder is the worktree of a project. That is so if its repository is in the project's folder. */
  private async isWorktree(path: string, places: readonly string[]): Promise<boolean> {
    const commonDir = (await findRepository(path).catch(() => null))?.commonDir
    const real = commonDir && (await resolveLinks(commonDir))
    return !!real && places.some(place => isPathInside(real, place))
  }

  /** Throws if a request contains a path outside of the folders that devices may use. */
  async requireKnown(payload: unknown): Promise<void> {
    for (const [field, path] of listPaths(payload)) {
      const isRelative = FILES.has(field) && !isAbsolute(path)
      const isGone = field === ENVIRONMENT && (await resolveLinks(path)) === null
      const isFine = isGone || (isRelative ? !path.split(/[/\\]/).includes('..') : await this.isKnown(path))
      if (!isFine) throw new Error('This folder is not open to paired devices.')
    }
  }
}
