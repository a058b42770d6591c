import {
  closeSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  type Stats,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { moveSync, removeSync } from '@system/files.ts'
import { isArtifactSegment, isReservedSegment } from '@shared/library/artifact-paths.ts'
import type { LibraryArtifactFile } from '@shared/library/artifact-records.ts'

const MAX_SEGMENT_BYTES = 200
const MAX_DEPTH = 20
/** Matches names and characters that Windows doesn't allow. Artifacts have to be readable on every system. */
const FOREIGN = /[<>:"|?*\u0001-\u001f]|[. ]$|^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i

export interface FileChange {
  path: string
  /** New content of the file. Null deletes it. */
  bytes: Buffer | null
}
/** A change that is prepared but not made yet. `staged` is the number of the file with the new content. Null deletes the file. */
export interface PendingFile {
  path: string
  staged: number | null
}

const statOf = (path: string): Stats | undefined => lstatSync(path, { throwIfNoEntry: false })

/** Splits the path of an artifact's file. Throws if the path could lead out of the artifact's folder. */
function splitArtifactPath(path: string): string[] {
  const segments = typeof path === 'string' ? path.split('/') : []
  const isSound = segments.length > 0 && segments.length <= MAX_DEPTH && segments.every(isArtifactSegment)
  if (!isSound || isReservedSegment(segments[0]))
    throw new Error(`"${path}" can't be the path of an artifact's file.`)
  return segments
}
function requireWritable(path: string): void {
  const isFit = splitArtifactPath(path).every(
    segment => !FOREIGN.test(segment) && Buffer.byteLength(segment) <= MAX_SEGMENT_BYTES,
  )
  if (!isFit) throw new Error(`"${path}" can't be the name of a file on every system.`)
}

/** The files of all artifacts. Links among them are neither followed nor listed. */
export class ArtifactFiles {
  constructor(private readonly root: string) {}

  private folder(id: string): string {
    return join(this.root, id)
  }
  private stage(id: string): string {
    return join(this.root, `.staged-${id}`)
  }

  find(id: string, path: string): string | null {
    let place = this.folder(id)
    const segments = splitArtifactPath(path)
    for (const [index, segment] of segments.entries()) {
      place = join(place, segment)
      const found = statOf(place)
      if (!(index < segments.length - 1 ? found?.isDirectory() : found?.isFile())) return null
    }
    return place
  }

  list(id: string): LibraryArtifactFile[] {
    const files: LibraryArtifactFile[] = []
    const walk = (folder: string, prefix: string, depth: number): void => {
      for (const entry of readdirSync(folder, { withFileTypes: true })) {
        const [path, place] = [prefix + entry.name, join(folder, entry.name)]
        if (entry.isDirectory() && depth < MAX_DEPTH) walk(place, `${path}/`, depth + 1)
        else if (entry.isFile()) {
          const { mtimeMs, size } = lstatSync(place)
          files.push({ path, size, updatedAtMs: Math.round(mtimeMs) })
        }
      }
    }
    if (statOf(this.folder(id))) walk(this.folder(id), '', 1)
    return files.toSorted((one, other) => (one.path < other.path ? -1 : 1))
  }

  /** Lists files that would have to be deleted before a file can be written at this path. */
  private listInTheWay(id: string, path: string): string[] {
    const segments = path.split('/')
    let place = this.folder(id)
    for (const [index, segment] of segments.entries()) {
      place = join(place, segment)
      const found = statOf(place)
      if (found?.isFile() && index < segments.length - 1) return [segments.slice(0, index + 1).join('/')]
      if (!found?.isDirectory()) return []
    }
    return this.list(id).flatMap(file => (file.path.startsWith(`${path}/`) ? file.path : []))
  }

  /** Writes new files to a separate folder. They are moved to their places later, all at once. */
  prepare(id: string, changes: readonly FileChange[]): PendingFile[] {
    const isKept = new Set(changes.flatMap(({ bytes, path }) => (bytes ? [path] : [])))
    const isRemoved = new Set(changes.flatMap(({ bytes, path }) => (bytes ? [] : [path])))
    for (const { bytes, path } of changes) {
      if (!bytes) {
        splitArtifactPath(path)
        continue
      }
      requireWritable(path)
      const folders = path.split('/').map((_, end, all) => all.slice(0, end).join('/'))
      if (folders.some(folder => isKept.has(folder))) throw new Error(`"${path}" lies within a file.`)
      const other = this.listInTheWay(id, path).find(file => !isRemoved.has(file))
      if (other) throw new Error(`"${path}" can't be written: the file "${other}" is in its way.`)
    }
    const stage = this.stage(id)
    removeSync(stage)
    mkdirSync(stage, { recursive: true, mode: 0o700 })
    return changes.map(({ bytes, path }, index) => {
      if (!bytes) return { path, staged: null }
      const file = openSync(join(stage, String(index)), 'wx', 0o600)
      try {
        for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at)
        fsyncSync(file)
      } finally {
        closeSync(file)
      }
      return { path, staged: index }
    })
  }
  /** Moves prepared files to their places. After a crash, this is simply done again. */
  settle(id: string, pending: readonly PendingFile[]): void {
    const sourceOf = (staged: number) => join(this.stage(id), String(staged))
    // Deletes before anything is moved, because "App.js" and "app.js" are the same file on macOS and Windows.
    if (pending.every(({ staged }) => staged === null || statOf(sourceOf(staged))))
      for (const { path, staged } of pending) {
        const old = staged === null && this.find(id, path)
        if (old) removeSync(old)
      }
    for (const { path, staged } of pending) {
      if (staged === null || !statOf(sourceOf(staged))) continue
      const segments = splitArtifactPath(path)
      let folder = this.folder(id)
      const place = join(folder, ...segments)
      for (const segment of ['', ...segments.slice(0, -1)]) {
        folder = join(folder, segment)
        // Deletes a file or a link that stands where a folder is needed.
        if (statOf(folder)?.isDirectory() === false) removeSync(folder)
        mkdirSync(folder, { recursive: true, mode: 0o700 })
      }
      if (statOf(place)?.isDirectory()) removeSync(place)
      moveSync(sourceOf(staged), place)
    }
    this.abandon(id)
  }
  abandon(id: string): void {
    removeSync(this.stage(id))
  }
  remove(id: string): void {
    this.abandon(id)
    removeSync(this.folder(id))
  }
}
