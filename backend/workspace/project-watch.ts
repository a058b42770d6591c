import type { Project } from '@shared/contract/workspace.ts'
import { watchFolder } from '@system/watching.ts'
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
  /** The folders that contain scripts, each with a function that ends its watching. */
  private readonly watchers = new Map<string, { end: () => void; projectId: string }>()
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
    const wanted = new Map(
      projects.flatMap(project =>
        [project, ...project.scriptGroups].map(({ path }) => [path, project] as const),
      ),
    )
    for (const [folder, { projectId }] of this.watchers)
      if (wanted.get(folder)?.id !== projectId) this.stopWatching(folder)
    for (const [folder, project] of wanted)
      if (!this.watchers.has(folder)) this.startWatching(folder, project)
  }
  private startWatching(folder: string, { id: projectId, path: within }: Project): void {
    try {
      const onChange = (_: string, name: string | null) => {
        // Without a name, there were too many changes, as after a checkout of another branch.
        if (name === null || isScriptSourceFile(name)) this.noteChange(projectId)
      }
      const end = watchFolder({ folder, within, onChange, onEnd: () => this.stopWatching(folder) })
      this.watchers.set(folder, { end, projectId })
      // The scripts are read again, because they may have changed while the folder wasn't watched.
      this.noteChange(projectId, CATCH_UP_MS)
    } catch {
      // The folder is missing, or the system allows no more watchers. The person can still search for scripts by hand.
    }
  }
  private stopWatching(folder: string): void {
    this.watchers.get(folder)?.end()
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
