import { randomBytes } from 'node:crypto'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Backend } from '../service.ts'
import { diskClient } from './disk-client.ts'

const KIND = 'removal'
interface Removal {
  path: string
  /** The folder to which the removed one is moved before it is deleted. Missing if it is only renamed. */
  folder?: string
}
const running = new Set<string>()
const deletions = new Map<string, Promise<unknown>>()
/** Size of a file that only reserves space. On a full disk it is deleted, so that a removal can still be recorded. */
const RESERVE_BYTES = 64 * 1024

/** Records which folders are being removed. If there is a crash, the next start can complete that. */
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
      // Fills the file with random bytes. Some file systems would compress a uniform content, and then no space would be
      // reserved.
      if (!existsSync(reserve)) writeFileSync(reserve, randomBytes(RESERVE_BYTES))
    } catch (error) {
      console.error('[disk] a removal could not be noted:', error)
    }
  }

  /** Deletes a folder that was moved away. That happens in the background, because many files take a while. */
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

  /** Completes a removal that was interrupted. The folder is moved back, or deleted if that was decided already. */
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
