import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { whenAnswering } from '../../answering-folders.ts'
import { FolderWatch } from '../../watch-folders.ts'
import { findRepository, type Repository } from '../repository.ts'
import { findCheckout, isTrusted } from '../trust.ts'
import { NOTICE_PACE, TreeWatch } from '../watch/tree-watch.ts'

export const LEASE_MS = 90_000

export interface WorktreeChange {
  cwd: string
  refsChanged: boolean
}
export interface Lease {
  cwd: string
  leaseId: string
}
interface Watched {
  /** Null until the folder gets a repository. */
  repository: Repository | null
  watch: Pick<TreeWatch, 'close' | 'isLost'>
  /** When each lease ends, by the folder's path as the page wrote it, and then by the lease's id. */
  leases: Map<string, Map<string, number>>
}

export class WorktreeLeases {
  /** Watched checkouts by their root, and folders without a repository. */
  private readonly byRoot = new Map<string, Watched>()
  private readonly reads = new Map<string, number>()
  private timer: NodeJS.Timeout | undefined

  constructor(
    private readonly report: (change: WorktreeChange) => void,
    private readonly pace = NOTICE_PACE,
  ) {}

  async add({ cwd, leaseId }: Lease): Promise<null> {
    // Looks for the checkout among the watched ones first. Pages renew their leases every half minute, which shouldn't start git
    // each time.
    const isHeld = ({ leases, watch }: Watched) => leases.has(cwd) && !watch.isLost
    const held = [...this.byRoot.values()].find(isHeld)?.repository
    await whenAnswering(held?.gitDir ?? cwd)
    // The page asks again once the person trusts the repository.
    if (!isTrusted(cwd)) return null
    const repository = held && existsSync(held.gitDir) ? held : await findRepository(cwd)
    const place = repository?.root ?? cwd
    let watched = this.byRoot.get(place)
    if (!watched || watched.watch.isLost) {
      watched?.watch.close()
      const leases: Watched['leases'] = watched?.leases ?? new Map()
      const watch = repository ? this.watchCheckout(repository, leases) : this.awaitRepository(cwd, leases)
      watched = { repository, watch, leases }
      this.byRoot.set(place, watched)
    }
    const holders = watched.leases.get(cwd) ?? new Map<string, number>()
    watched.leases.set(cwd, holders.set(leaseId, performance.now() + LEASE_MS))
    this.timer ??= setInterval(() => this.dropEnded(), LEASE_MS / 3)
    return null
  }
  async remove({ cwd, leaseId }: Lease): Promise<null> {
    for (const { leases } of this.byRoot.values()) leases.get(cwd)?.delete(leaseId)
    this.dropEnded()
    return null
  }

  private watchCheckout(repository: Repository, leases: Watched['leases']): TreeWatch {
    const tell = (refsChanged: boolean) => {
      for (const cwd of leases.keys()) this.report({ cwd, refsChanged })
    }
    const isBeingRead = () => [...leases.keys()].some(cwd => this.reads.has(cwd))
    const watch = new TreeWatch(repository, tell, isBeingRead, this.pace)
    void watch.start()
    return watch
  }
  /** Reports when a folder gets a repository, for example by `git init` in a terminal, and then watches that. */
  private awaitRepository(cwd: string, leases: Watched['leases']): Watched['watch'] {
    const watch = new FolderWatch(() => {
      if (!findCheckout(cwd)) return
      watch.close()
      this.report({ cwd, refsChanged: true })
      for (const leaseId of leases.get(cwd)?.keys() ?? []) this.add({ cwd, leaseId }).catch(() => {})
    })
    watch.follow([join(cwd, '.git')])
    return {
      get isLost() {
        return findCheckout(cwd) !== null
      },
      close: () => watch.close(),
    }
  }

  /** Holds back notices of changes until a read has ended. Otherwise, the page would take its answer for outdated. */
  async whileReading<T>(cwd: string, read: () => Promise<T>): Promise<T> {
    this.reads.set(cwd, (this.reads.get(cwd) ?? 0) + 1)
    try {
      return await read()
    } finally {
      const left = this.reads.get(cwd)! - 1
      if (left) this.reads.set(cwd, left)
      else this.reads.delete(cwd)
    }
  }

  private dropEnded(): void {
    const now = performance.now()
    for (const [root, { watch, leases }] of this.byRoot) {
      for (const [cwd, holders] of leases) {
        for (const [id, end] of holders) if (end < now) holders.delete(id)
        if (!holders.size) leases.delete(cwd)
      }
      if (leases.size) continue
      watch.close()
      this.byRoot.delete(root)
    }
    if (this.byRoot.size) return
    clearInterval(this.timer)
    this.timer = undefined
  }
}
