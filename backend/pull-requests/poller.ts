import { setTimeout as sleep } from 'node:timers/promises'
import { isSameForge } from '@shared/forge-refs.ts'
import { type PullRequestFilter } from '@shared/pull-requests/filters.ts'
import {
  PULL_REQUEST_DEMAND_RENEW_MS,
  type PullRequestHappening,
  type PullRequestPaneDemand,
  type PullRequestPollStatus,
} from '@shared/pull-requests/polling.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSignals, PullRequestSummary } from '@shared/pull-requests/records.ts'
import { isMonitored } from '../ai/monitors/monitors.ts'
import type { Client } from '../clients.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects, readPart } from '../workspace/app-data.ts'
import type { Forge, Lists } from './forges/forge.ts'
import { ForgeError } from './forges/http.ts'
import type { Place, PullReader } from './pull-reader.ts'

const MINUTE = 60_000
const USUAL_MINUTES = 5
/** How often pull requests are read while a page shows them. While the window has no focus, it is less often. */
const PANE_MS = 30_000
const AWAY_MS = 5 * MINUTE
/** How often lists are read. It is slightly less than twice `PANE_MS`, so that they are read in every second round. */
const LISTS_MS = 55_000
/** How many projects' lists are read in one round. */
const LISTS_AT_ONCE = 3
/** How long to wait before each new question if a pull request can be merged. Forges work that out in the background. */
const MERGEABLE_MS = [1000, 2000, 4000, 8000]
/** How many pull requests of a project are reported to the inbox. The person finds the others in the list. */
const MOST_SIGNALLED = 50
const MAX_EVENTS = 50
const EVENT_AGE_MS = 14 * 24 * 60 * MINUTE
const FIRST_LOOK_MS = 30_000
const FOLDER_MS = 5000
const KIND = 'pull-request-signals'
const WATCHED: PullRequestFilter[] = ['reviewRequested', 'yours']
const TRIGGERS = {
  opened: 'pullRequestOpenedTrigger',
  reviewSubmitted: 'pullRequestReviewSubmittedTrigger',
} as const

interface Signals extends Omit<PullRequestSignals, 'forge' | 'instance'> {
  own: PullRequestSummary[]
  viewer?: string
  /** The highest number of a pull request seen so far. Those with a higher number are new. */
  lastNumber?: number
}
const toEntry = ({ number, title, htmlUrl }: PullRequestSummary) => ({ number, title, htmlUrl })

interface Demand {
  panes: readonly PullRequestPaneDemand[]
  assignedCwds: readonly string[]
  until: number
}

/** Asks the forges regularly: about pull requests that pages show, and about news that may concern the person. */
export class Poller {
  private readonly demands = new Map<Client, Demand>()
  private readonly status: PullRequestPollStatus = {
    enabled: true,
    pausedUntilMs: null,
    lastError: null,
    lastTickAtMs: null,
    nextTickAtMs: null,
  }
  private tick: NodeJS.Timeout | undefined
  private paneTick: NodeJS.Timeout | undefined
  private readonly rechecks = new Set<string>()
  private plannedMinutes: number | undefined
  private isLooking = false
  private looking: Promise<void> = Promise.resolve()
  private hasBegun = false
  private lookedAt = 0
  private isClosed = false

  constructor(
    private readonly backend: Backend,
    private readonly reader: PullReader,
  ) {
    reader.onReviewed = (place, number) => void this.dropRequest(place, number)
    backend.onClientGone(client => this.demands.delete(client))
    // When the window gets the focus again, it should soon show current data.
    backend.onFocusChange(focused => focused && this.plan(this.lookedAt + PANE_MS - Date.now()))
    backend.onEvent('settings:changed', ({ pullRequestPollIntervalMinutes: minutes }) => {
      // A change of other settings must not delay the next round.
      if (minutes !== this.plannedMinutes) this.trySchedule()
    })
    backend.onEvent('monitors:changed', () => this.noteWaiting())
    // Begins even when no page is open, because automations wait for news, too.
    this.tick = setTimeout(() => this.trySchedule(0), FIRST_LOOK_MS)
    this.tick.unref()
  }

  close(): void {
    this.isClosed = true
    clearTimeout(this.tick)
    clearTimeout(this.paneTick)
  }

  private get minutes(): number {
    const minutes = readSettings(this.backend.database.documents).pullRequestPollIntervalMinutes
    return typeof minutes === 'number' && minutes >= 0 ? minutes : USUAL_MINUTES
  }
  readStatus(): PullRequestPollStatus {
    // Reads the forges now, because this is the first page that can show the result.
    if (this.status.lastTickAtMs === null && !this.hasBegun) this.schedule(0)
    this.hasBegun = true
    return { ...this.status, enabled: this.minutes > 0 }
  }
  private setStatus(changes: Partial<PullRequestPollStatus>): void {
    Object.assign(this.status, changes, { enabled: this.minutes > 0 })
    this.backend.emit('git:pull-request-poll-status', { ...this.status })
  }

  /**
   * Plans the next round. That fails if the settings can't be read, for example while the database is repaired. Then it is tried
   * again after a minute.
   */
  private trySchedule(delay?: number): void {
    try {
      this.schedule(delay)
    } catch {
      this.tick = setTimeout(() => this.trySchedule(delay), MINUTE)
      this.tick.unref()
    }
  }
  private schedule(delay = this.minutes * MINUTE): void {
    clearTimeout(this.tick)
    this.tick = undefined
    if (this.isClosed) return
    this.plannedMinutes = this.minutes
    if (!this.minutes) {
      if (this.status.enabled) this.setStatus({ nextTickAtMs: null })
      return
    }
    const until = Date.now() + delay
    this.tick = setTimeout(() => {
      if (this.isLooking) return
      this.isLooking = true
      this.looking = this.look()
        .catch((error: Error) =>
          console.error('[pull-requests] looking at the forges failed:', error.message),
        )
        .finally(() => {
          this.isLooking = false
          this.trySchedule()
        })
    }, delay)
    this.tick.unref()
    if (delay) this.setStatus({ nextTickAtMs: until })
  }

  /** Reads all forges now, because a new project or account may bring something for the inbox. */
  lookNow(): void {
    // Waits for a running round to end, because it may not include the new project or account.
    void this.looking.then(() => this.trySchedule(0))
  }

  /** Reads the news of all projects. Those of the same account are read with one request, however many there are. */
  private async look(): Promise<void> {
    const projects = listProjects(this.backend.database.documents)
    let fault: { error: ForgeError; projectId: string } | undefined
    const places = new Map<Forge, { place: Place; projectId: string }[]>()
    for (const { id, path } of projects)
      try {
        const place = await this.reader.find(path)
        if (place) places.set(place.forge, [...(places.get(place.forge) ?? []), { place, projectId: id }])
      } catch {
        // A missing folder or account is no error here. It is shown where the person opens the project.
      }
    for (const [forge, own] of places)
      try {
        // Names each repository once, because several projects may belong to it.
        const names = [...new Set(own.map(({ place }) => place.repo.repoFullName))]
        const wanted = names.map(repoFullName => {
          const isAwaited = own.some(
            ({ place, projectId }) =>
              place.repo.repoFullName === repoFullName && this.awaits('opened', projectId),
          )
          const filters: PullRequestFilter[] = isAwaited ? [...WATCHED, 'allOpen'] : WATCHED
          return { repoFullName, filters }
        })
        const lists = await forge.readLists(wanted, MOST_SIGNALLED)
        for (const { place, projectId } of own)
          await this.takeSignals(place, projectId, lists[names.indexOf(place.repo.repoFullName)] ?? {})
      } catch (error) {
        if (error instanceof ForgeError) fault = { error, projectId: own[0]!.projectId }
        else console.error('[pull-requests] looking at a forge failed:', (error as Error).message)
      }
    if (this.isClosed) return
    const limited = fault?.error.kind === 'rateLimited' ? (fault.error.retryAtMs ?? null) : null
    this.status.pausedUntilMs = limited
    this.status.lastTickAtMs = Date.now()
    this.status.lastError = fault
      ? {
          kind: fault.error.kind,
          atMs: Date.now(),
          message: fault.error.message,
          projectId: fault.projectId,
        }
      : null
  }

  /** Tells if an automation or a monitor waits for such news. Some need more requests, which are left out otherwise. */
  private awaits(kind: 'opened' | 'reviewSubmitted', projectId: string): boolean {
    const { documents } = this.backend.database
    const isWatched = isMonitored(
      documents,
      source => source.type === 'pullRequest' && source.projectId === projectId && source.kind === kind,
    )
    return (
      isWatched ||
      readPart(documents, 'automations').some(
        ({ enabled, projectId: own, graph }) =>
          enabled && own === projectId && graph.nodes.some(({ type }) => type === TRIGGERS[kind]),
      )
    )
  }
  /**
   * Reads the pull requests at once when an automation or a monitor begins to wait for new ones. The next round would take the
   * first new one for an old one.
   */
  noteWaiting(): void {
    const { documents } = this.backend.database
    const begins = ({ id }: { id: string }) => {
      const signals = documents.get<Signals>(KIND, id)
      return signals && signals.lastNumber === undefined && this.awaits('opened', id)
    }
    if (listProjects(documents).some(begins)) this.lookNow()
  }

  /** Tells if stored news are of this repository. The remote may have got a new address because the repository was renamed. */
  private async isOf({ own, repoFullName, reviewRequested }: Signals, place: Place): Promise<boolean> {
    if (repoFullName === place.repo.repoFullName) return true
    const [known] = [...own, ...reviewRequested]
    return !!known && (await this.reader.isAlsoCalled(place, known.number, repoFullName))
  }
  private async takeSignals(place: Place, projectId: string, lists: Lists): Promise<void> {
    const { documents } = this.backend.database
    const { reviewRequested, yours, allOpen } = this.reader.given.leaveOut(place.repo, lists)
    if (!reviewRequested && !yours) return
    const before = documents.get<Signals>(KIND, projectId)
    const isSameRepo = before?.viewer === place.login && (await this.isOf(before, place))
    const own = yours ?? (isSameRepo ? before.own : [])
    const tell = (kind: PullRequestHappening, pullRequest: PullRequestSummary) => {
      // A pull request that was merged is missing in the new list.
      const isOwn = [...(before?.own ?? []), ...own].some(({ number }) => number === pullRequest.number)
      // After a repository was renamed, the forge tells its new name. Everything else knows it by the remote's.
      const named = { ...pullRequest, repoFullName: place.repo.repoFullName }
      this.backend.emit('git:pull-request-news', { projectId, kind, pullRequest: named, isOwn })
    }
    const isReviewAwaited = this.awaits('reviewSubmitted', projectId)
    const news = isSameRepo ? await this.findEvents(place, before.own, own, tell, isReviewAwaited) : []
    const highest = Math.max(0, ...(allOpen ?? []).map(({ number }) => number))
    if (isSameRepo) {
      const wasAsked = (number: number) => before.reviewRequested.some(known => known.number === number)
      for (const pull of reviewRequested ?? []) if (!wasAsked(pull.number)) tell('reviewRequested', pull)
      for (const pull of allOpen ?? [])
        if (before.lastNumber !== undefined && pull.number > before.lastNumber) tell('opened', pull)
    }
    const known = isSameRepo ? before.recentReviewEvents : []
    const isRecent = ({ atMs }: { atMs: number }) => Date.now() - atMs < EVENT_AGE_MS
    const signals: Signals = {
      projectId,
      repoFullName: place.repo.repoFullName,
      // If this list couldn't be read this time, the requests found before still count.
      reviewRequested: reviewRequested?.map(toEntry) ?? (isSameRepo ? before.reviewRequested : []),
      checksFailing: own.filter(({ checks }) => checks === 'failing').map(toEntry),
      recentReviewEvents: [...news, ...known].filter(isRecent).slice(0, MAX_EVENTS),
      fetchedAtMs: Math.max(Date.now(), (before?.fetchedAtMs ?? 0) + 1),
      own,
      viewer: place.login,
      ...(allOpen && { lastNumber: Math.max(highest, (isSameRepo && before.lastNumber) || 0) }),
    }
    documents.put(KIND, projectId, signals)
    this.backend.emit('git:pull-request-signals', this.toSignals(place, signals))
  }
  private async dropRequest({ repo }: Place, number: number): Promise<void> {
    const { documents } = this.backend.database
    for (const { id, path } of listProjects(documents)) {
      if (documents.get<Signals>(KIND, id)?.repoFullName !== repo.repoFullName) continue
      // Another forge may have a repository of the same name, such as a mirror.
      const place = await this.reader.find(path).catch(() => null)
      const signals = documents.get<Signals>(KIND, id)
      if (!signals || !place || !isSameForge(place.repo, repo)) continue
      const reviewRequested = signals.reviewRequested.filter(asked => asked.number !== number)
      if (reviewRequested.length === signals.reviewRequested.length) continue
      const fetchedAtMs = Math.max(Date.now(), signals.fetchedAtMs + 1)
      const now = { ...signals, reviewRequested, fetchedAtMs }
      documents.put(KIND, id, now)
      this.backend.emit('git:pull-request-signals', this.toSignals({ repo }, now))
    }
  }
  private toSignals(
    { repo }: Pick<Place, 'repo'>,
    { own: _own, viewer: _viewer, lastNumber: _lastNumber, ...signals }: Signals,
  ): PullRequestSignals {
    return { ...signals, forge: repo.forge, instance: repo.instance }
  }

  /**
   * Finds out what happened to the person's pull requests, by comparing the lists with the last ones. That works for all forges
   * in the same way.
   */
  private async findEvents(
    place: Place,
    before: PullRequestSummary[],
    now: PullRequestSummary[],
    tell: (kind: PullRequestHappening, pull: PullRequestSummary) => void,
    isReviewAwaited: boolean,
  ) {
    const events: PullRequestSignals['recentReviewEvents'] = []
    const note = (kind: 'approved' | 'changesRequested' | 'merged', pull: PullRequestSummary) =>
      events.push({
        id: `${kind}-${pull.number}-${pull.updatedAt}`,
        kind,
        entry: toEntry(pull),
        atMs: Date.parse(pull.updatedAt),
      })
    for (const pull of now) {
      const { reviewDecision, checks } = pull
      const was = before.find(({ number }) => number === pull.number)
      const isNew = was && was.reviewDecision !== reviewDecision
      const isDecided = isNew && (reviewDecision === 'approved' || reviewDecision === 'changesRequested')
      if (isDecided) note(reviewDecision, pull)
      // Most reviews leave the overall decision as it is. Without required reviews, some forges have none at all.
      if (isDecided || (was && isReviewAwaited && (await this.isReviewedSince(place, was, pull))))
        tell('reviewSubmitted', pull)
      if (was && checks === 'failing' && was.checks !== 'failing') tell('checksFailed', pull)
    }
    // A pull request that is missing may have been closed. But if the list is full, it may just stand beyond its end.
    const gone =
      now.length < MOST_SIGNALLED ? before.filter(was => !now.some(pull => pull.number === was.number)) : []
    for (const { number } of gone) {
      const facts = await this.reader.factsAnew(place, number).catch(() => null)
      const detail = facts?.value.detail
      // People who merge their own pull request need no notice about it.
      if (!detail?.summary.merged || detail.mergedBy === detail.summary.authorLogin) continue
      note('merged', detail.summary)
      tell('merged', detail.summary)
    }
    return events
  }

  private async isReviewedSince(place: Place, was: PullRequestSummary, now: PullRequestSummary) {
    if (was.updatedAt === now.updatedAt) return false
    const timeline = await this.reader.timeline(place, now.number, true).catch(() => null)
    return !!timeline?.entries.some(
      ({ authorLogin, createdAt, kind }) =>
        kind === 'review' && authorLogin !== now.authorLogin && (createdAt ?? '') > was.updatedAt,
    )
  }

  async readSignals(cwd: string | null): Promise<PullRequestSignals[]> {
    const { documents } = this.backend.database
    const projects = listProjects(documents).filter(({ path }) => cwd === null || path === cwd)
    const found = projects.map(async ({ id, path }) => {
      const signals = documents.get<Signals>(KIND, id)
      if (!signals) return []
      // Leaves out a project whose folder doesn't answer, so that the others aren't delayed. Its news follow with the next round.
      const patience = sleep(FOLDER_MS, null, { ref: false })
      const place = await Promise.race([this.reader.find(path).catch(() => null), patience])
      return place ? [this.toSignals(place, signals)] : []
    })
    return (await Promise.all(found)).flat()
  }

  /** Notes what a page shows. Pages repeat this regularly, so that one which was closed is forgotten after a while. */
  setDemand(client: Client, shown: Pick<Demand, 'panes' | 'assignedCwds'>): void {
    if (!this.demand.panes.length) this.lookedAt = Date.now()
    this.demands.set(client, { ...shown, until: Date.now() + 2 * PULL_REQUEST_DEMAND_RENEW_MS })
    // The next round is planned from the time of the last one. If it were planned from now, frequent changes would delay it again
    // and again.
    this.plan(this.lookedAt + this.paneDelay() - Date.now())
  }
  private get demand(): Pick<Demand, 'panes' | 'assignedCwds'> {
    const all = [...this.demands.values()].filter(({ until }) => Date.now() <= until)
    const panes = new Map<string, PullRequestPaneDemand>()
    for (const pane of all.flatMap(one => one.panes)) {
      const key = `${pullRequestId(pane)} ${pane.cwd}`
      const families = [...new Set([...(panes.get(key)?.families ?? []), ...pane.families])]
      panes.set(key, { ...pane, families })
    }
    return { panes: [...panes.values()], assignedCwds: [...new Set(all.flatMap(one => one.assignedCwds))] }
  }
  private paneDelay(): number {
    return this.backend.focused ? PANE_MS : AWAY_MS
  }
  lookAtShown(): void {
    this.plan(0)
  }
  private plan(delay: number): void {
    clearTimeout(this.paneTick)
    const { panes, assignedCwds } = this.demand
    if (this.isClosed || (!panes.length && !assignedCwds.length)) return
    this.paneTick = setTimeout(
      () => {
        this.lookedAt = Date.now()
        void this.lookAtPanes().finally(() => this.plan(this.paneDelay()))
      },
      Math.max(0, delay),
    )
    this.paneTick.unref()
  }
  private async lookAtPanes(): Promise<void> {
    const { panes, assignedCwds } = this.demand
    const reads = panes.map(async ({ families, ...of }) => {
      const { number } = of
      const place = await this.reader.findPull(of)
      const { summary } = (await this.reader.facts(place, number, true)).value.detail
      const parts = (['timeline', 'threads', 'checks'] as const).filter(part => {
        const isShown = families.includes(part === 'threads' ? 'reviewThreads' : part)
        const isRunning = part === 'checks' && summary.checks === 'pending'
        return isShown && (isRunning || this.reader.isBehind(place, number, part))
      })
      await this.reader.refreshParts(place, number, parts)
    })
    // Errors are ignored here, because the pane has a notice for a forge that can't be reached.
    await Promise.allSettled([...reads, this.lookAtLists(assignedCwds)])
  }

  private listedAt = 0
  private turn = 0
  /** Reads lists, about once a minute. If there are many projects, only a few are read each time, in turn. */
  private async lookAtLists(cwds: readonly string[]): Promise<void> {
    if (Date.now() - this.listedAt < LISTS_MS) return
    this.listedAt = Date.now()
    const found = await Promise.all(cwds.map(cwd => this.reader.find(cwd).catch(() => null)))
    const places = found.filter(place => place !== null)
    const start = LISTS_AT_ONCE * this.turn++
    const reads = [...new Set(places.map(({ forge }) => forge))].map(async forge => {
      const own = places.filter(place => place.forge === forge)
      const first = start % own.length
      await this.reader.listTogether([...own.slice(first), ...own.slice(0, first)].slice(0, LISTS_AT_ONCE))
    })
    await Promise.all(reads)
  }

  /** Asks again and again until the forge knows if a shown pull request can be merged. */
  awaitMergeability(place: Place, number: number): void {
    const pullId = pullRequestId({ ...place.repo, number })
    const key = `${pullId} ${place.cwd}`
    if (this.rechecks.has(key)) return
    this.rechecks.add(key)
    void (async () => {
      for (const delay of MERGEABLE_MS) {
        await new Promise(done => setTimeout(done, delay).unref())
        const isShown = this.demand.panes.some(
          pane => pane.cwd === place.cwd && pullRequestId(pane) === pullId,
        )
        if (this.isClosed || !isShown) return
        const { detail } = (await this.reader.factsAnew(place, number)).value
        if (detail.mergeable !== null || detail.summary.state !== 'open') return
      }
    })()
      .catch(() => {})
      .finally(() => this.rechecks.delete(key))
  }
}
