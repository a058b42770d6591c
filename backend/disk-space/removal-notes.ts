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

/** Remembers folders that are being removed, for the next start. */
export class RemovalNotes {
  constructor(private readonly backend: Backend) {}

  begin(removal: Removal): void {
    running.add(removal.path)
    // A disk that is full keeps us from it, but must be cleaned.
    this.write(() => this.backend.database.documents.put(KIND, removal.path, removal))
  }
  end(path: string): void {
    running.delete(path)
    this.write(() => this.backend.database.documents.delete(KIND, path))
  }
  private write(work: () => void): void {
    try {
      work()
    } catch (error) {
      console.error('[disk] a removal could not be noted:', error)
    }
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
