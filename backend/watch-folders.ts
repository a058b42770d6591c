import { existsSync, type FSWatcher, watch } from 'node:fs'

const QUIET_MS = 300

/** Reports changes in folders that other programs write to, several changes at a time. */
export class FolderWatch {
  private readonly watchers = new Map<string, FSWatcher>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly onChange: () => void) {}

  /** Watches exactly these folders. A missing one is skipped, until it is passed again. */
  follow(folders: readonly string[]): void {
    const wanted = new Set(folders)
    for (const folder of this.watchers.keys()) if (!wanted.has(folder)) this.leave(folder)
    for (const folder of wanted) if (!this.watchers.has(folder)) this.enter(folder)
  }
  private enter(folder: string): void {
    try {
      const watcher = watch(folder, { persistent: false }, (_, name) => {
        // A file that is still being written.
        if (name?.endsWith('.new')) return
        clearTimeout(this.timer)
        this.timer = setTimeout(() => {
          // A deleted folder needs a new watcher when it is created again.
          for (const known of this.watchers.keys()) if (!existsSync(known)) this.leave(known)
          this.onChange()
        }, QUIET_MS).unref()
      })
      watcher.on('error', () => this.leave(folder))
      this.watchers.set(folder, watcher)
    } catch {
      // The folder is missing, or the system allows no more watchers. Lists are still read anew when they are opened.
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
