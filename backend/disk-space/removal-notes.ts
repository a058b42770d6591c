import { randomBytes } from 'node:crypto'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Backend } from '../service.ts'
import { diskClient } from './disk-client.ts'

const KIND = 'removal'
interface Removal {
  path: string
  /** Where it waits to be deleted, if that isn't beside its place. */
  folder?: string
}
/** What this program removes right now. */
const running = new Set<string>()
/** What was taken from its place and is being deleted. */
const deletions = new Map<string, Promise<unknown>>()
/** Room for the notes on a disk that is full, which must be cleaned all the same. */
const RESERVE_BYTES = 64 * 1024

/** Remembers folders that are being removed, for the next start. */
export class RemovalNotes {
  constructor(private readonly backend: Backend) {}

  begin(removal: Removal): void {
    running.add(removal.path)
    this.write(() => this.backend.database.documents.put(KIND, removal.path, removal))
  }
  end(path: string): void {
    running.delete(path)
    this.write(() => this.backend.database.documents.delete(KIND, path))
  }
  private write(work: () => void): void {
    const reserve = join(this.backend.folder, 'removal-reserve')
    try {
      try {
        work()
      } catch (error) {
        if (!existsSync(reserve)) throw error
        rmSync(reserve)
        work()
      }
      // Bytes of which no file system can make less.
      if (!existsSync(reserve)) writeFileSync(reserve, randomBytes(RESERVE_BYTES))
    } catch (error) {
      console.error('[disk] a removal could not be noted:', error)
    }
  }

  /** Deletes a folder that was taken from its place; nobody needs to wait for many files. */
  deleteLater({ path }: Removal, folder: string): void {
    const deletion = diskClient.run('deleteTree', { folder }).then(() => this.end(path))
    deletions.set(path, deletion)
    deletion.then(
      () => deletions.delete(path),
      error => console.error('[disk] what a folder held is still to be deleted:', error),
    )
  }
  static async whenDeleted(path: string): Promise<void> {
    await deletions.get(path)
  }

  /** Puts back what was only moved, and deletes what was to go. */
  async settle(removal: Removal): Promise<void> {
    await diskClient.run('settleRemoval', removal).then(
      () => this.end(removal.path),
      error => console.error('[disk] an interrupted removal could not be settled:', error),
    )
  }
  /** Ends what an earlier program didn't. */
  async settleAll(): Promise<void> {
    for (const removal of this.backend.database.documents.list<Removal>(KIND))
      if (!running.has(removal.path)) await this.settle(removal)
  }
}
