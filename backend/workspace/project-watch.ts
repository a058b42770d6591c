import { type FSWatcher, watch } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Project } from '@shared/contract/workspace.ts'
import { isScriptSourceFile } from './scripts/scan-scripts.ts'

const FOLDER_CHECK_MS = 4000
const QUIET_MS = 400
/**
 * How long to wait before scripts are read in a folder that is newly watched, because the backend is busy right after its start.
 */
const CATCH_UP_MS = 2000

export interface ProjectWatchOptions {
  projects: () => Project[]
  hasFolder: (project: Project) => Promise<boolean>
  /** Called when folders of projects have disappeared or are back. Gets the ids of all projects whose folder is missing. */
  onMissing: (ids: string[]) => void
  onScriptsChanged: (projectId: string) => void
}

/** Notices when the folder of a project is missing, and when files that contain scripts have changed. */
export class ProjectWatch {
  private readonly watchers = new Map<string, { watcher: FSWatcher; projectId: string }>()
  /** All folders that contain scripts, each with the id of its project. */
  private wanted: ReadonlyMap<string, string> = new Map()
  private readonly changed = new Map<string, NodeJS.Timeout>()
  private timer: NodeJS.Timeout | undefined
  private missing: string[] = []
  private checking: Promise<string[]> | undefined

  constructor(private readonly options: ProjectWatchOptions) {}

  /**
   * Returns the ids of projects whose folder is missing. Calls at the same time wait for the same check, because a folder in the
   * network may not answer.
   */
  check(): Promise<string[]> {
    return (this.checking ??= this.look().finally(() => {
      this.checking = undefined
    }))
  }
  private async look(): Promise<string[]> {
    const projects = this.options.projects()
    const there = await Promise.all(projects.map(this.options.hasFolder))
    const ids = projects.filter((_, index) => !there[index]).map(({ id }) => id)
    const isNew = ids.join() !== this.missing.join()
    this.missing = ids
    this.follow()
    if (isNew) this.options.onMissing(ids)
    return ids
  }

  /** Starts or stops checking the folders regularly. That is done while the window has the focus. */
  setActive(active: boolean): void {
    clearInterval(this.timer)
    if (!active) return
    this.timer = setInterval(() => void this.check(), FOLDER_CHECK_MS)
    this.timer.unref()
  }

  /**
   * Begins to watch all folders that contain scripts. Missing ones are left out, because nobody would notice when they come back.
   */
  follow(): void {
    const projects = this.options.projects().filter(({ id }) => !this.missing.includes(id))
    this.wanted = new Map(
      projects.flatMap(({ id, path, scriptGroups }) =>
        [path, ...scriptGroups.map(group => group.path)].map(folder => [folder, id] as const),
      ),
    )
    // Windows doesn't let anybody rename a folder in which another one is watched, neither in the Explorer nor by `git mv`. So each
    // project has only one watcher there, for all of its folders.
    const isWhole = process.platform === 'win32'
    const places = isWhole ? new Map(projects.map(({ id, path }) => [path, id] as const)) : this.wanted
    for (const [folder, { projectId }] of this.watchers)
      if (places.get(folder) !== projectId) this.stopWatching(folder)
    for (const [folder, projectId] of places)
      if (!this.watchers.has(folder)) this.startWatching(folder, projectId, isWhole)
  }
  private startWatching(folder: string, projectId: string, recursive: boolean): void {
    try {
      const watcher = watch(folder, { persistent: false, recursive }, (_, name) => {
        const changed =
          name && isScriptSourceFile(basename(name)) && this.wanted.get(dirname(join(folder, name)))
        if (changed) this.noteChange(changed)
      })
      watcher.on('error', () => this.stopWatching(folder))
      this.watchers.set(folder, { watcher, projectId })
      // The scripts are read again, because they may have changed while the folder wasn't watched.
      this.noteChange(projectId, CATCH_UP_MS)
    } catch {
      // The folder is missing, or the system allows no more watchers. The person can still search for scripts by hand.
    }
  }
  private stopWatching(folder: string): void {
    this.watchers.get(folder)?.watcher.close()
    this.watchers.delete(folder)
  }
  private noteChange(projectId: string, quietMs = QUIET_MS): void {
    clearTimeout(this.changed.get(projectId))
    const timer = setTimeout(() => {
      this.changed.delete(projectId)
      this.options.onScriptsChanged(projectId)
    }, quietMs)
    this.changed.set(projectId, timer)
  }

  close(): void {
    clearInterval(this.timer)
    for (const folder of this.watchers.keys()) this.stopWatching(folder)
    for (const timer of this.changed.values()) clearTimeout(timer)
  }
}
