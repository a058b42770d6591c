import { createHash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs'
import { appendFile, readdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { move, remove, removeSync } from '@system/files.ts'
import type { Backend } from '../service.ts'
import { OutputRing } from './output-ring.ts'
import { outputToStore } from './output-to-store.ts'
import type { StoredSession, TerminalSession } from './terminal-session.ts'

const SAVE_MS = 3000
/**
 * How long new output waits until it is appended to the file. Output that the person has seen should be there after a restart,
 * even if the backend is killed.
 */
const APPEND_MS = 30
/** If more than this is printed between two saves, nobody can read along, so it isn't appended. */
const MAX_APPENDED = 256 * 1024
/** Age at which an output file without a record is deleted. It was left by a killed backend. A newer file may be in use. */
const LEFT_OVER_MS = 60_000

interface StoredRecord extends StoredSession {
  /** Size of the output when the record was written. The file may be longer by now. */
  outputSize?: number
}
interface SavedOutput {
  file: string
  ring: OutputRing
  endOffset: number
  /** How many bytes may still be appended to the file. */
  room: number
}
interface LoadedSession {
  stored: StoredSession
  /** How many bytes were printed after the record was written. */
  printedSince: number
  output: OutputRing | null
  savedAt: number
}

const nameOf = (key: string) => createHash('sha1').update(key).digest('hex')
/** Copies a terminal's output for a new key, because its files are found by the key. The former ones are deleted as left over. */
export function copyTerminalOutput(dataFolder: string, from: string, to: string): void {
  const folder = join(dataFolder, 'terminals')
  if (from === to || !existsSync(folder)) return
  for (const file of readdirSync(folder)) {
    const copy = join(folder, file.replace(nameOf(from), nameOf(to)))
    if (file.startsWith(nameOf(from))) cpSync(join(folder, file), copy, { preserveTimestamps: true })
  }
}

/**
 * Stores terminals for the next start of the backend. Each has a record in the database, and a file with its latest output. The
 * file's name contains the epoch (which changes with each run), and the file is written before its record. So the result of one
 * run never appears with the output of another.
 */
export class TerminalRecords {
  private readonly folder: string
  private readonly dirty = new Set<TerminalSession>()
  private readonly forgotten = new WeakSet<TerminalSession>()
  /** Output files that this backend has written, by the terminal's key. */
  private readonly files = new Map<string, string>()
  /** Names of output files that are to be deleted, because their terminals were forgotten. They are deleted together. */
  private readonly namesToDelete = new Set<string>()
  private last = Promise.resolve()
  private timer: NodeJS.Timeout | undefined
  private appendTimer: NodeJS.Timeout | undefined
  private readonly saved = new WeakMap<TerminalSession, SavedOutput>()

  constructor(private readonly backend: Backend) {
    this.folder = join(backend.folder, 'terminals')
  }

  /** Loads all records. The output is read only when a terminal is shown. */
  load(): LoadedSession[] {
    const files = new Map(this.listFiles().map(file => [basename(file.path), file]))
    const known = new Set<string>()
    const sessions = this.backend.database.documents.list<StoredRecord>('terminal').map(stored => {
      const name = nameOf(stored.key)
      const file = files.get(`${name}.${stored.epoch}`) ?? files.get(name)
      if (file) known.add(file.path)
      return {
        stored,
        // There is no file if the terminal never printed anything, or if the disk was full.
        output: file ? OutputRing.stored(file.path, file.size) : null,
        printedSince: Math.max(0, (file?.size ?? 0) - (stored.outputSize ?? Infinity)),
        savedAt: file?.savedAt ?? 0,
      }
    })
    // Keeps recent files without a record, because another backend may be writing them.
    const old = Date.now() - LEFT_OVER_MS
    for (const { path, savedAt } of files.values()) if (!known.has(path) && savedAt < old) removeSync(path)
    return sessions
  }
  private listFiles(): { path: string; size: number; savedAt: number }[] {
    try {
      return readdirSync(this.folder).flatMap(name => {
        const path = join(this.folder, name)
        const file = statSync(path, { throwIfNoEntry: false })
        return file ? [{ path, size: file.size, savedAt: file.mtimeMs }] : []
      })
    } catch {
      return [] // Nothing was ever saved.
    }
  }

  /** Notes that a terminal has changed. It is saved within seconds. */
  note(session: TerminalSession): void {
    this.dirty.add(session)
    this.timer ??= setTimeout(() => void this.saveAll(), SAVE_MS).unref()
    this.appendTimer ??= setTimeout(() => this.appendAll(), APPEND_MS).unref()
  }
  private appendAll(): void {
    this.appendTimer = undefined
    this.last = this.last.then(async () => {
      for (const session of this.dirty) await this.appendOutput(session)
    })
  }
  private async appendOutput(session: TerminalSession): Promise<void> {
    const saved = this.saved.get(session)
    if (!saved || saved.ring !== session.ring || this.forgotten.has(session)) return
    const bytes = saved.ring.read(saved.endOffset, saved.room + 1)
    if (!bytes?.length) return
    // If this output can't be appended, later output isn't either until the next save, because there would be a gap in the file.
    this.saved.delete(session)
    if (bytes.length > saved.room) return
    try {
      await appendFile(saved.file, bytes)
      saved.endOffset += bytes.length
      saved.room -= bytes.length
      this.saved.set(session, saved)
    } catch (error) {
      console.error('[terminal] output not stored:', error)
    }
  }
  save(session: TerminalSession): Promise<void> {
    this.note(session)
    return this.saveAll()
  }
  saveAll(): Promise<void> {
    clearTimeout(this.timer)
    clearTimeout(this.appendTimer)
    this.timer = this.appendTimer = undefined
    return (this.last = this.last.then(async () => {
      const changed = [...this.dirty]
      this.dirty.clear()
      // Writes one record after the other. Collecting the output of all terminals at once would block other requests.
      for (const session of changed) await this.write(session)
    }))
  }
  private async write(session: TerminalSession): Promise<void> {
    // Waits before the record is made, because the record tells where each command begins in the output.
    await session.settle()
    const record: StoredRecord = session.store()
    const name = nameOf(record.key)
    const { ring } = session
    const file = ring.storedIn ?? join(this.folder, `${name}.${record.epoch}`)
    try {
      if (!ring.storedIn) record.outputSize = await this.writeOutput(session, file)
    } catch (error) {
      console.error('[terminal] output not stored:', error)
    }
    try {
      if (this.forgotten.has(session)) return
      this.backend.database.documents.put('terminal', record.key, record)
      if (this.files.get(record.key) !== file) this.removeFiles(name, file)
      this.files.set(record.key, file)
    } catch (error) {
      console.error('[terminal] state not stored:', error)
      this.note(session)
    }
  }
  private async writeOutput(session: TerminalSession, file: string): Promise<number> {
    const { ring, running } = session
    const { endOffset } = ring
    const output = outputToStore(session)
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
    // Writes to a temporary file first, so that the previous output is still intact if the backend is killed meanwhile.
    await writeFile(`${file}.part`, output, { mode: 0o600 })
    await move(`${file}.part`, file)
    if (running) this.saved.set(session, { file, ring, endOffset, room: MAX_APPENDED })
    else {
      // The program has ended and the file is complete, so nothing will be appended.
      this.saved.delete(session)
      ring.leaveTo(file, endOffset)
    }
    return output.length
  }
  private removeFiles(name: string, except?: string): void {
    for (const found of readdirSync(this.folder)) {
      const file = join(this.folder, found)
      if (found.startsWith(name) && file !== except) removeSync(file)
    }
  }

  forget(session: TerminalSession): void {
    this.forgotten.add(session)
    this.dirty.delete(session)
    this.files.delete(session.key)
    this.backend.database.documents.delete('terminal', session.key)
    // The files are deleted after all writes that are under way, because these could create them again. The folder is read only
    // once for all terminals that are forgotten until then.
    if (!this.namesToDelete.size) this.last = this.last.then(() => this.removeForgotten())
    this.namesToDelete.add(nameOf(session.key))
  }
  private async removeForgotten(): Promise<void> {
    const names = new Set(this.namesToDelete)
    this.namesToDelete.clear()
    try {
      for (const found of await readdir(this.folder)) {
        if (!names.has(found.split('.', 1)[0]!)) continue
        const file = join(this.folder, found)
        // The terminal may have been started again meanwhile, and have written this file.
        if (![...this.files.values()].includes(file)) await remove(file)
      }
    } catch {
      // The folder doesn't exist, or can't be read. Then the files stay until the next start.
    }
  }
}
