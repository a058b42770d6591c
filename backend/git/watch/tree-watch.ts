import { basename, dirname, join, sep } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { findWatchLimit, isOnNetwork } from '@system/disks.ts'
import { readEntries } from '@system/files.ts'
import { watchFolder } from '@system/watching.ts'
import type { Repository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { readWorktreeKey } from '../worktrees/worktree-changes.ts'
import { lookRegularly } from './regular-looks.ts'

export interface NoticePace {
  /** Time from a change of a file until it is reported. Further changes in that time are part of the same notice. */
  settleMs: number
  /** Longest pause between two notices, so that the page has time to read while an agent writes steadily. */
  betweenMs: number
}
export const NOTICE_PACE: NoticePace = { settleMs: 150, betweenMs: 1000 }
/** Number of events after which some may be missing, because the system drops events silently when there are too many. */
const FLOOD = 4000

/** macOS and Windows can watch a whole tree, Linux only single folders. */
const WATCHES_TREES = process.platform === 'darwin' || process.platform === 'win32'

/**
 * How many folders are watched at most. Linux has one limit for all programs of a person, and without any left, their development
 * servers fail.
 */
const MAX_WATCHED = WATCHES_TREES ? Infinity : findWatchLimit() / 8
/** Number of folders that all checkouts together are watching. */
let watchedFolders = 0

/** Files in `.git` whose changes are ignored: they say nothing about files or branches, or always change together with others. */
const QUIET_GIT_FILES = /\.lock$|^(objects|logs|hooks|info|lfs|COMMIT_EDITMSG|FETCH_HEAD|gc\.|fsmonitor)/

const listFolders = async (folder: string): Promise<string[]> => {
  const entries = await readEntries(folder).catch(() => [])
  return entries.filter(entry => entry.isDirectory()).map(({ name }) => name)
}

/** Watches the files and the refs of a checkout. Many changes in a short time are reported as one notice. */
export class TreeWatch {
  /** Functions that end the watching, by the watched folder. */
  private readonly watchers = new Map<string, () => void>()
  private readonly ignored = new Set<string>()
  private readonly touched = new Set<string>()
  /** Changed folders that `ignored` contains if git ignores them. Only used where a whole tree is watched. */
  private readonly judged = new Set<string>()
  private events = 0
  private refsChanged = false
  private timer: NodeJS.Timeout | undefined
  private endPolling: (() => void) | undefined
  private firstLook: Promise<void> | undefined
  /** True if the system has no watches left for the checkout's folders. */
  private hasLetGo = false
  private lastNotice = -Infinity
  /**
   * Pause before the next notice. It doubles while notices follow each other, and is short again after a quiet time, so that a
   * single save is reported quickly.
   */
  private pauseMs = 0
  private closed = false
  private lost = false

  constructor(
    private readonly repository: Repository,
    private readonly report: (refsChanged: boolean) => void,
    /** Tells if the status is being read right now. Notices wait until that ends. */
    private readonly isBeingRead: () => boolean,
    private readonly pace: NoticePace,
  ) {}

  /** True if the checkout was deleted or moved. A new folder at the same path isn't watched, so the watch has to begin anew. */
  get isLost(): boolean {
    return this.lost
  }
  async start(): Promise<void> {
    const { root, gitDir, commonDir } = this.repository
    for (const folder of new Set([gitDir, commonDir]))
      this.watchFolder(folder, name => this.noteGitFile(name))
    await this.watchRefs(join(commonDir, 'refs'))
    await this.readIgnored()
    if (WATCHES_TREES) this.watchFolder(root, name => this.noteFile(root, name), true)
    else await this.watchTree(root)
    if (await isOnNetwork(root)) this.startPolling()
    await this.firstLook
    // Reports a change at once, because the status may have been read just before the watch began.
    this.note(false)
  }
  close(): void {
    this.closed = true
    clearTimeout(this.timer)
    this.endPolling?.()
    for (const folder of this.watchers.keys()) this.forget(folder)
  }

  private watchFolder(folder: string, onChange: (name: string) => void, recursive = false): boolean {
    if (this.closed || this.watchers.has(folder)) return false
    if (watchedFolders >= MAX_WATCHED) {
      this.letGo()
      return false
    }
    try {
      const isRoot = folder === this.repository.root
      const end = watchFolder({
        folder,
        recursive,
        onChange: (kind, name) => {
          if (kind === 'rename' && name) this.forgetTree(join(folder, name))
          // When the watched folder itself is renamed or deleted, the event has the folder's own name.
          if (kind === 'rename' && isRoot) this.lost ||= name === basename(folder)
          onChange(name ?? '')
        },
        onEnd: () => {
          this.lost ||= isRoot
          this.forget(folder)
        },
      })
      this.watchers.set(folder, end)
      watchedFolders++
      return true
    } catch (error) {
      if (['ENOSPC', 'EMFILE'].includes((error as NodeJS.ErrnoException).code!)) this.letGo()
      return false
    }
  }
  private forget(folder: string): void {
    this.watchers.get(folder)?.()
    if (this.watchers.delete(folder)) watchedFolders--
  }

  /** Drops the watchers of a deleted folder. If the folder is created again, for example by a checkout, it needs new ones. */
  private forgetTree(top: string): void {
    if (!this.watchers.has(top)) return
    for (const folder of this.watchers.keys())
      if (folder === top || folder.startsWith(top + sep)) this.forget(folder)
  }

  private async readIgnored(): Promise<void> {
    const options = ['--others', '--ignored', '--exclude-standard', '--directory', '-z']
    const output = await runGit(this.repository.root, ['ls-files', ...options]).catch(() => '')
    this.ignored.clear()
    for (const path of output.split('\0'))
      if (path.endsWith('/')) this.ignored.add(join(this.repository.root, path.slice(0, -1)))
  }
  private async watchTree(top: string): Promise<void> {
    const open = [top]
    while (open.length && !this.closed && !this.hasLetGo) {
      const folder = open.pop()!
      if (!this.watchFolder(folder, name => this.noteFile(folder, name)) && folder !== top) continue
      for (const name of await listFolders(folder)) {
        const path = join(folder, name)
        if (name !== '.git' && name !== 'node_modules' && !this.ignored.has(path)) open.push(path)
      }
    }
  }
  private async watchRefs(folder: string): Promise<void> {
    const onChange = (name: string) => {
      if (name.endsWith('.lock')) return
      // The new entry may be a folder, for a branch such as `fix/one`.
      if (!WATCHES_TREES) void this.watchRefs(folder)
      this.note(true)
    }
    this.watchFolder(folder, onChange, WATCHES_TREES)
    if (WATCHES_TREES) return
    for (const name of await listFolders(folder)) await this.watchRefs(join(folder, name))
  }

  private noteGitFile(name: string): void {
    if (QUIET_GIT_FILES.test(name)) return
    this.note(name !== 'index')
  }
  private noteFile(folder: string, name: string): void {
    const parts = name.split(sep)
    if (parts.includes('.git') || parts.includes('node_modules')) return
    const path = join(folder, name)
    if (parts.some((_, i) => this.ignored.has(join(folder, ...parts.slice(0, i + 1))))) return
    this.touched.add(dirname(path))
    this.note(false)
  }
  private note(refsChanged: boolean): void {
    this.events++
    this.refsChanged ||= refsChanged
    if (this.timer || this.closed) return
    const wait = Math.max(this.pace.settleMs, this.lastNotice + this.pauseMs - performance.now())
    this.timer = setTimeout(() => void this.tell(), wait)
  }
  private async tell(): Promise<void> {
    if (this.isBeingRead()) {
      this.timer = setTimeout(() => void this.tell(), this.pace.settleMs)
      return
    }
    const flooded = this.events > FLOOD
    const folders = flooded ? [this.repository.root] : [...this.touched]
    const refsChanged = this.refsChanged || flooded
    this.touched.clear()
    this.events = 0
    this.refsChanged = false
    this.timer = undefined
    const now = performance.now()
    const { settleMs, betweenMs } = this.pace
    const isSteady = now - this.lastNotice <= this.pauseMs + 2 * settleMs
    this.pauseMs = isSteady ? Math.min(betweenMs, 2 * this.pauseMs) : 2 * settleMs
    this.lastNotice = now
    this.report(refsChanged)
    if (WATCHES_TREES) await this.findNewlyIgnored(folders)
    else if (!this.hasLetGo) await this.findNewFolders(folders)
  }
  /** Asks git once for each changed folder whether it is ignored. A build writes there all the time, which changes nothing here. */
  private async findNewlyIgnored(folders: readonly string[]): Promise<void> {
    if (folders.every(folder => this.judged.has(folder))) return
    for (const folder of folders) this.judged.add(folder)
    await this.readIgnored()
  }
  private async findNewFolders(folders: readonly string[]): Promise<void> {
    const isNew = async (folder: string) =>
      (await listFolders(folder)).some(name => !this.watchers.has(join(folder, name)))
    const grown = (
      await Promise.all(folders.map(async folder => ((await isNew(folder)) ? folder : '')))
    ).filter(Boolean)
    if (!grown.length) return
    await this.readIgnored()
    const before = this.watchers.size
    for (const folder of grown) {
      // The folder may have been deleted and created again, so it gets a new watcher.
      this.forget(folder)
      await this.watchTree(folder)
    }
    // Reports a change when new folders were found, because files created in them before they were watched caused no event.
    if (this.watchers.size > before) this.note(false)
  }

  /** Stops watching the checkout's folders, because other programs may need these watches, and looks at it now and then instead. */
  private letGo(): void {
    this.hasLetGo = true
    const { root, gitDir, commonDir } = this.repository
    const isKept = (folder: string) =>
      folder === root || [gitDir, commonDir].some(own => isPathInside(folder, own))
    for (const folder of this.watchers.keys()) if (!isKept(folder)) this.forget(folder)
    this.startPolling()
  }
  /** Also compares the files at intervals, because the system doesn't report the changes of every folder. */
  private startPolling(): void {
    if (this.endPolling) return
    const read = () => readWorktreeKey(this.repository.root).catch(() => null)
    let last = read()
    // Later looks only find what has changed since this one. So earlier changes are reported when it has ended.
    this.firstLook = last.then(() => this.note(false))
    this.endPolling = lookRegularly(this.repository.root, async () => {
      const before = await last
      const now = (await read()) ?? before
      if (before !== null && now !== before) this.note(true)
      last = Promise.resolve(now)
    })
  }
}
