import { isSameForge } from '@shared/forge-refs.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { Backend } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import { ForgeError } from './forges/http.ts'

export interface Subject {
  cwd: string
  repo: ForgeRepo
  number?: number
}

/** Knows which forges can't be reached or refuse access, and tells the page when that changes. */
export class AvailabilityBook {
  private readonly known = new Map<string, ForgeAvailability>()

  constructor(
    private readonly backend: Backend,
    private readonly accounts: ForgeAccounts,
  ) {}

  /** Returns the ids of the projects in a folder. Without a folder, returns those of all projects. */
  private projectIds(cwd: string | null): string[] {
    const projects = listProjects(this.backend.database.documents)
    return projects.flatMap(({ id, path }) => (cwd === null || path === cwd ? id : []))
  }

  note({ cwd, repo, number }: Subject, error: unknown): void {
    const { forge, instance } = repo
    const fault = error instanceof ForgeError ? error : null
    // An error on this computer, for example of git, says nothing about the forge.
    if (error && !fault) return
    const problem = fault?.kind ?? 'ok'
    if (problem === 'unauthorized' || problem === 'ok') this.accounts.noteFault(repo, fault?.message ?? null)
    for (const projectId of this.projectIds(cwd)) {
      const key = `${projectId} ${number === undefined ? '' : pullRequestId({ ...repo, number })}`
      const before = this.known.get(key)
      // Repeated failures are reported as well. A refresh in the page waits for the result, and a rate limit may end at another
      // time than before.
      if (problem === 'ok' && (before?.kind ?? 'ok') === 'ok') continue
      const now: ForgeAvailability = {
        projectId,
        forge,
        instance,
        ...(number !== undefined && { repoFullName: repo.repoFullName, number }),
        kind: problem,
        message: fault?.message ?? '',
        org: fault?.org ?? null,
        actionUrl: fault?.actionUrl ?? null,
        retryAtMs: fault?.retryAtMs ?? null,
        fetchedAtMs: Math.max(Date.now(), (before?.fetchedAtMs ?? 0) + 1),
      }
      this.tell(key, now)
    }
    if (problem === 'ok') this.noteReached(repo)
  }
  private tell(key: string, now: ForgeAvailability): void {
    this.known.set(key, now)
    this.backend.emit('git:pull-request-availability', now)
  }
  /** Marks a forge as reachable again in all projects, because it has answered one of them. */
  private noteReached(repo: ForgeRepo): void {
    for (const [key, known] of this.known)
      if (known.kind === 'offline' && isSameForge(known, repo))
        this.tell(key, {
          ...known,
          kind: 'ok',
          message: '',
          fetchedAtMs: Math.max(Date.now(), known.fetchedAtMs + 1),
        })
  }
  list(cwd: string | null): ForgeAvailability[] {
    const ids = new Set(this.projectIds(cwd))
    return [...this.known.values()].filter(({ projectId }) => ids.has(projectId))
  }
}
