import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { appendFile, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Backend } from '../service.ts'
import { OutputRing } from './output-ring.ts'
import type { StoredSession, TerminalSession } from './terminal-session.ts'

const SAVE_MS = 3000
/** What somebody has read must still be there after a kill: what is printed between two savings follows in the file. */
const FOLLOW_MS = 30
/** Nobody reads along where more is printed. */
const MAX_FOLLOWING = 256 * 1024
/** A file without a record is from a program that was killed while it wrote. */
const LEFT_OVER_MS = 60_000

interface StoredRecord extends StoredSession {
  /** How much output the record tells of: the file may hold more. */
  outputSize?: number
}
interface SavedOutput {
  file: string
  ring: OutputRing
  endOffset: number
  /** What may still follow. */
  room: number
}
interface LoadedSession {
  stored: StoredSession
  /** How much was printed after the record was written. */
  printedSince: number
  output: OutputRing | null
  savedAt: number
}

/**
 * What outlives the backend of terminals and scripts: a record each, and the end of the output in a file. The file's name
 * tells the run, and the record follows its file, so that no run's result ever stands over another's output.
 */
export class TerminalRecords {
  private readonly folder: string
  private readonly dirty = new Set<TerminalSession>()
  private readonly forgotten = new WeakSet<TerminalSession>()
  /** The files written by this program, by key. */
  private readonly files = new Map<string, string>()
  /** The names of the runs whose files go next. */
  private readonly leaving = new Set<string>()
  private last = Promise.resolve()
  private timer: NodeJS.Timeout | undefined
  private followTimer: NodeJS.Timeout | undefined
  private readonly saved = new WeakMap<TerminalSession, SavedOutput>()

  constructor(private readonly backend: Backend) {
    this.folder = join(backend.folder, 'terminals')
  }

  private nameOf(key: string): string {
    return createHash('sha1').update(key).digest('hex')
  }

  /** The outputs are read when somebody looks at them. */
  load(): LoadedSession[] {
    const files = new Map(this.listFiles().map(file => [basename(file.path), file]))
    const known = new Set<string>()
    const sessions = this.backend.database.documents.list<StoredRecord>('terminal').map(stored => {
      const name = this.nameOf(stored.key)
      const file = files.get(`${name}.${stored.epoch}`) ?? files.get(name)
      if (file) known.add(file.path)
      return {
        stored,
        // It never printed anything, or the disk was full.
        output: file ? OutputRing.stored(file.path, file.size) : null,
        printedSince: Math.max(0, (file?.size ?? 0) - (stored.outputSize ?? Infinity)),
        savedAt: file?.savedAt ?? 0,
      }
    })
    // What another backend writes at this moment is not left over.
    const old = Date.now() - LEFT_OVER_MS
    for (const { path, savedAt } of files.values())
      if (!known.has(path) && savedAt < old) rmSync(path, { force: true })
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

  /** Has changed, and is saved within seconds. */
  note(session: TerminalSession): void {
    this.dirty.add(session)
    this.timer ??= setTimeout(() => void this.saveAll(), SAVE_MS).unref()
    this.followTimer ??= setTimeout(() => this.followAll(), FOLLOW_MS).unref()
  }
  private followAll(): void {
    this.followTimer = undefined
    this.last = this.last.then(async () => {
      for (const session of this.dirty) await this.follow(session)
    })
  }
  private async follow(session: TerminalSession): Promise<void> {
    const saved = this.saved.get(session)
    if (!saved || saved.ring !== session.ring || this.forgotten.has(session)) return
    const bytes = saved.ring.read(saved.endOffset, saved.room + 1)
    if (!bytes?.length) return
    // Without a piece in between, what comes later would stand in the wrong place.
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
    clearTimeout(this.followTimer)
    this.timer = this.followTimer = undefined
    return (this.last = this.last.then(async () => {
      const changed = [...this.dirty]
      this.dirty.clear()
      // Each puts its output together: all at once would hold up everybody else.
      for (const session of changed) await this.write(session)
    }))
  }
  private async write(session: TerminalSession): Promise<void> {
    const record: StoredRecord = session.store()
    const name = this.nameOf(record.key)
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
    const output = ring.seed()
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
    // Whoever is killed while writing keeps what was stored before.
    await writeFile(`${file}.part`, output, { mode: 0o600 })
    await rename(`${file}.part`, file)
    if (running) this.saved.set(session, { file, ring, endOffset, room: MAX_FOLLOWING })
    else {
      // Nothing follows in a file that holds all of it.
      this.saved.delete(session)
      ring.leaveTo(file, endOffset)
    }
    return output.length
  }
  private removeFiles(name: string, except?: string): void {
    for (const found of readdirSync(this.folder)) {
      const file = join(this.folder, found)
      if (found.startsWith(name) && file !== except) rmSync(file, { force: true })
    }
  }

  forget(session: TerminalSession): void {
    this.forgotten.add(session)
    this.dirty.delete(session)
    this.files.delete(session.key)
    this.backend.database.documents.delete('terminal', session.key)
    // It may just be written. What goes together goes after one look into the folder, however much lies there.
    if (!this.leaving.size) this.last = this.last.then(() => this.removeForgotten())
    this.leaving.add(this.nameOf(session.key))
  }
  private async removeForgotten(): Promise<void> {
    const names = new Set(this.leaving)
    this.leaving.clear()
    try {
      for (const found of await readdir(this.folder)) {
        if (!names.has(found.split('.', 1)[0]!)) continue
        const file = join(this.folder, found)
        // Another run may have taken its place meanwhile.
        if (![...this.files.values()].includes(file)) await rm(file, { force: true })
      }
    } catch {
      // Nothing was ever saved, or it stays until the next start.
    }
  }

  /** Saves what is left, for the last time if everything has ended. */
  close(): Promise<void> {
    return this.saveAll()
  }
}
