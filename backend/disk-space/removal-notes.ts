import { randomBytes } from 'node:crypto'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Backend } from '../service.ts'
import { diskClient } from './disk-client.ts'

const KIND = 'removal'
interface Removal {
  path: string
  /** The folder to which it is moved before it is deleted, if not beside its place. */
  folder?: string
}
const running = new Set<string>()
const deletions = new Map<string, Promise<unknown>>()
/** Space reserved for records of removals, because a full disk has to be cleaned as well. */
const RESERVE_BYTES = 64 * 1024

/** Records running removals, so that the next start can complete them after a crash. */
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
      // Random bytes, which no file system can compress.
      if (!existsSync(reserve)) writeFileSync(reserve, randomBytes(RESERVE_BYTES))
    } catch (error) {
      console.error('[disk] a removal could not be noted:', error)
    }
  }

  /** Deletes a moved folder in the background, because many files take a while. */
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

  /** Completes an interrupted removal: puts a moved folder back, or deletes it if that was decided. */
  async settle(removal: Removal): Promise<void> {
    await diskClient.run('settleRemoval', removal).then(
      () => this.end(removal.path),
      error => console.error('[disk] an interrupted removal could not be settled:', error),
    )
  }
  async settleAll(): Promise<void> {
    for (const removal of this.backend.database.documents.list<Removal>(KIND))
      if (!running.has(removal.path)) await this.settle(removal)
  }
}
