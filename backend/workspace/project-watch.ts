import { type FSWatcher, watch } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { Project } from '@shared/contract/workspace.ts'
import { isScriptSourceFile } from './scripts/scan-scripts.ts'

const FOLDER_CHECK_MS = 4000
const QUIET_MS = 400

export async function findMissingProjects(projects: Project[]): Promise<string[]> {
  const there = await Promise.all(
    projects.map(({ path }) =>
      stat(path).then(
        found => found.isDirectory(),
        () => false,
      ),
    ),
  )
  return projects.filter((_, index) => !there[index]).map(({ id }) => id)
}

/** Notices projects whose folders come and go, and projects whose script files were changed. */
export class ProjectWatch {
  private readonly watchers = new Map<string, { watcher: FSWatcher; projectId: string }>()
  private readonly changed = new Map<string, NodeJS.Timeout>()
  private timer: NodeJS.Timeout | undefined
  private missing = ''

  constructor(
    private readonly projects: () => Project[],
    private readonly onMissing: (ids: string[]) => void,
    private readonly onScriptsChanged: (projectId: string) => void,
  ) {}

  /** Checks the folders at once, and from then on while the person looks at the window. */
  async check(): Promise<string[]> {
    const ids = await findMissingProjects(this.projects())
    this.missing = ids.join()
    return ids
  }
  setActive(active: boolean): void {
    clearInterval(this.timer)
    if (!active) return
    this.timer = setInterval(() => {
      const before = this.missing
      void this.check().then(ids => {
        if (this.missing !== before) this.onMissing(ids)
      })
    }, FOLDER_CHECK_MS)
    this.timer.unref()
  }

  /** Watches the folders that hold script files, and no others. */
  follow(projects: Project[]): void {
    const wanted = new Map(
      projects.flatMap(({ id, path, scriptGroups }) =>
        [path, ...scriptGroups.map(group => group.path)].map(folder => [folder, id] as const),
      ),
    )
    for (const [folder, { watcher, projectId }] of this.watchers) {
      if (wanted.get(folder) === projectId) continue
      watcher.close()
      this.watchers.delete(folder)
    }
    for (const [folder, projectId] of wanted) {
      if (this.watchers.has(folder)) continue
      try {
        const watcher = watch(folder, { persistent: false }, (_, name) => {
          if (name && isScriptSourceFile(String(name))) this.noteChange(projectId)
        })
        watcher.on('error', () => {
          watcher.close()
          this.watchers.delete(folder)
        })
        this.watchers.set(folder, { watcher, projectId })
      } catch {
        // The folder is missing, or the system watches no more: a scan by hand still works.
      }
    }
  }
  private noteChange(projectId: string): void {
    clearTimeout(this.changed.get(projectId))
    const timer = setTimeout(() => {
      this.changed.delete(projectId)
      this.onScriptsChanged(projectId)
    }, QUIET_MS)
    this.changed.set(projectId, timer)
  }

  close(): void {
    clearInterval(this.timer)
    for (const { watcher } of this.watchers.values()) watcher.close()
    for (const timer of this.changed.values()) clearTimeout(timer)
  }
}
