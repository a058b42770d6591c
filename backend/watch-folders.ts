import { existsSync, type FSWatcher, watch } from 'node:fs'

const QUIET_MS = 300

/** Notices changes in folders to which other programs write. Several changes are reported together. */
export class FolderWatch {
  private readonly watchers = new Map<string, FSWatcher>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly onChange: () => void) {}

  /** Watches these folders and no others. If one is missing, it is only watched once this is called with it again. */
  follow(folders: readonly string[]): void {
    const wanted = new Set(folders)
    for (const folder of this.watchers.keys()) if (!wanted.has(folder)) this.leave(folder)
    for (const folder of wanted) if (!this.watchers.has(folder)) this.enter(folder)
  }
  private enter(folder: string): void {
    try {
      const watcher = watch(folder, { persistent: false }, (_, name) => {
        // Files with this ending are still being written.
        if (name?.endsWith('.new')) return
        clearTimeout(this.timer)
        this.timer = setTimeout(() => {
          // Stops watching folders that were deleted. If one is created again, it needs a new watcher.
          for (const known of this.watchers.keys()) if (!existsSync(known)) this.leave(known)
          this.onChange()
        }, QUIET_MS).unref()
      })
      watcher.on('error', () => this.leave(folder))
      this.watchers.set(folder, watcher)
    } catch {
      // The folder is missing, or the system allows no more watchers. The person still sees changes when they open a list anew.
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
