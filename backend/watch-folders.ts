import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { watchFolder } from '@system/watching.ts'

const QUIET_MS = 300

/** Notices changes in folders to which other programs write. Several changes are reported together. */
export class FolderWatch {
  private wanted: readonly string[] = []
  /** Functions that end the watching, by the watched folder. */
  private readonly watchers = new Map<string, () => void>()
  /** Names whose changes count in a watched folder. Without any, all changes in it count. */
  private names = new Map<string, Set<string>>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly onChange: () => void) {}

  /** Watches these folders and no others. If one is missing, the folder in which it would be created is watched for it. */
  follow(folders: readonly string[]): void {
    this.wanted = folders
    this.names = new Map()
    for (const folder of folders) {
      let place = folder
      let missing: string | undefined
      while (!existsSync(place) && dirname(place) !== place)
        [place, missing] = [dirname(place), basename(place)]
      if (missing === undefined) this.names.set(place, new Set())
      else if (this.names.get(place)?.size !== 0)
        this.names.set(place, new Set([...(this.names.get(place) ?? []), missing]))
    }
    for (const place of this.watchers.keys()) if (!this.names.has(place)) this.leave(place)
    for (const place of this.names.keys()) if (!this.watchers.has(place)) this.enter(place)
  }
  private enter(place: string): void {
    try {
      const onChange = (_: string, name: string | null) => {
        const names = this.names.get(place)
        // Files with this ending are still being written.
        if (name?.endsWith('.new') || (name && names?.size && !names.has(name))) return
        clearTimeout(this.timer)
        this.timer = setTimeout(() => {
          // A folder may be there now, or be gone. A checkout may also have replaced it, and the new one needs a new watcher.
          for (const known of this.watchers.keys()) this.leave(known)
          this.follow(this.wanted)
          this.onChange()
        }, QUIET_MS).unref()
      }
      this.watchers.set(place, watchFolder({ folder: place, onChange, onEnd: () => this.leave(place) }))
    } catch {
      // The system allows no more watchers. The person still sees changes when they open a list anew.
    }
  }
  private leave(place: string): void {
    this.watchers.get(place)?.()
    this.watchers.delete(place)
  }
  close(): void {
    clearTimeout(this.timer)
    this.follow([])
  }
}
