import { existsSync, type FSWatcher, watch } from 'node:fs'

const QUIET_MS = 300

/** Tells once of changes in folders that people and their other programs write to. */
export class FolderWatch {
  private readonly watchers = new Map<string, FSWatcher>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly onChange: () => void) {}

  /** These folders from now on, and no others. One that isn't there is left out until it is named again. */
  follow(folders: readonly string[]): void {
    const wanted = new Set(folders)
    for (const folder of this.watchers.keys()) if (!wanted.has(folder)) this.leave(folder)
    for (const folder of wanted) if (!this.watchers.has(folder)) this.enter(folder)
  }
  private enter(folder: string): void {
    try {
      const watcher = watch(folder, { persistent: false }, (_, name) => {
        // What is only being written.
        if (name?.endsWith('.new')) return
        clearTimeout(this.timer)
        this.timer = setTimeout(() => {
          // One that was removed is another one for the system when it comes back.
          for (const known of this.watchers.keys()) if (!existsSync(known)) this.leave(known)
          this.onChange()
        }, QUIET_MS).unref()
      })
      watcher.on('error', () => this.leave(folder))
      this.watchers.set(folder, watcher)
    } catch {
      // It is missing, or the system watches no more: whoever opens a list still reads it anew.
    }
  }
  private leave(folder: string): void {
    this.watchers.get(folder)?.close()
    this.watchers.delete(folder)
  }
  close(): void {
    clearTimeout(this.timer)
    this.follow([])
  }
}
