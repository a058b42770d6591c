import type { PullListener } from '../tasks/follow-pulls.ts'
import { isDeepStrictEqual } from 'node:util'
import { type CheckRun, type PullRequestChecks, summarizeChecksStatus } from '@shared/pull-requests/checks.ts'
import { PULL_REQUEST_FILTERS, type PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import type {
  BranchPrStatus,
  PullRequestDetail,
  PullRequestList,
  PullRequestMetadataOptions,
  PullRequestSummary,
  PullRequestTimelineData,
} from '@shared/pull-requests/records.ts'
import type { PullRequestViewedFiles, ReviewThreadsResult } from '@shared/pull-requests/reviews.ts'
import type { Backend } from '../service.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import type { AvailabilityBook, Subject } from './availability.ts'
import type { Forge, Lists, PullRequestFacts, ToldThread, ToldThreads, ToldTimeline } from './forges/forge.ts'
import { ForgeError } from './forges/http.ts'
import { GivenReviews } from './given-reviews.ts'
import type { Kept, KeptAnswers } from './kept-answers.ts'
import type { ProjectRepo, ProjectRepos } from './project-repos.ts'

/** Older answers are still returned at once, but refreshed in the background. */
const FRESH_MS = 15_000
/** First part of a list. The page shows 25 entries, and the rest is read afterwards. */
const FIRST_PAGE = 100
const MOST = 1000
const WHOLE_MS = 5 * 60_000

export interface Place {
  cwd: string
  repo: ProjectRepo
  forge: Forge
  login: string
}
export type PullCounts = Pick<PullRequestDetail, 'commits' | 'additions' | 'deletions' | 'changedFiles'>
/** Parts of a pull request that are read separately. */
type Part = 'timeline' | 'threads'
interface Read<T> {
  subject: Subject
  family: string
  ask: () => Promise<T>
  force: boolean
  /** Waits for a new answer unless the forge can't be reached, because no event reports a later one. */
  isNewestWanted?: boolean
  /** Called when the answer differs from the stored one. */
  tell?: (kept: Kept<T>) => void
}

const placeKey = ({ forge, instance, repoFullName }: ForgeRepo) => `${forge}:${instance}/${repoFullName}`
/** Compares with a stored record, which has lost its undefined fields. */
const isSameRecord = (a: unknown, b: unknown) => isDeepStrictEqual(a, JSON.parse(JSON.stringify(b)))
/** Whether the stored answer stays valid after an error. "Not found" makes it invalid. */
const keepsOld = (error: unknown) =>
  error instanceof ForgeError && /^(offline|failed|rateLimited|unauthorized)$/.test(error.kind)

/** Completes a first page with the entries that were read before. */
function withRest(lists: Lists, before: Lists = {}): Lists {
  const whole = PULL_REQUEST_FILTERS.flatMap(filter => {
    const now = lists[filter]
    if (!now) return []
    const known = new Set(now.map(({ number }) => number))
    const last = now.length < FIRST_PAGE ? '' : now.at(-1)!.updatedAt
    // An entry that was changed later than the page's last one, but isn't on the page, was closed.
    const rest = (before[filter] ?? []).filter(
      ({ number, updatedAt }) => updatedAt <= last && !known.has(number),
    )
    return [[filter, [...now, ...rest]]]
  })
  return Object.fromEntries(whole)
}

/** Reads pull requests: returns stored answers at once, refreshes them in the background and reports changes to the page. */
export class PullReader {
  readonly given = new GivenReviews()
  private readonly running = new Map<string, Promise<Kept<unknown>>>()

  /** Updates the lines of comments, for forges that don't do so themselves. */
  followLines: (place: Place, number: number, threads: ToldThread[]) => Promise<ToldThread[]> = (
    _place,
    _number,
    threads,
  ) => Promise.resolve(threads)

  constructor(
    private readonly backend: Backend,
    private readonly accounts: ForgeAccounts,
    private readonly repos: ProjectRepos,
    private readonly kept: KeptAnswers,
    private readonly availability: AvailabilityBook,
  ) {}

  onMerged: PullListener['merged'] = () => {}
  onReviewed: (place: Place, number: number) => void = () => {}

  /** Null for a folder without a known forge. */
  async find(cwd: string): Promise<Place | null> {
    const repo = await this.repos.find(cwd)
    if (!repo) return null
    try {
      const { forge, account } = await this.accounts.requireConnection(repo)
      return { cwd, repo, forge, login: account.login }
    } catch (error) {
      this.availability.note({ cwd, repo }, error)
      throw error
    }
  }
  async require(cwd: string): Promise<Place> {
    const place = await this.find(cwd)
    if (!place) throw new Error('This project has no remote at a code forge that Orvo knows.')
    return place
  }

  private keyOf({ repo, number = 0 }: Subject, family: string): string {
    return `${placeKey(repo)}#${number || ''}/${family}`
  }

  private lastQuestion = 0
  /** The number of the latest answered request, by key. */
  private readonly answered = new Map<string, number>()
  /** Ignores an answer that arrives after that of a newer request: it could undo what the person has just done. */
  private async ask<T>(key: string, ask: () => Promise<T>): Promise<Kept<T>> {
    const question = ++this.lastQuestion
    const value = await ask()
    if ((this.answered.get(key) ?? 0) > question) return this.kept.get<T>(key)!
    this.answered.set(key, question)
    return this.kept.put(key, value)
  }

  private async read<T>({ subject, family, ask, force, isNewestWanted, tell }: Read<T>): Promise<Kept<T>> {
    const key = this.keyOf(subject, family)
    const before = this.kept.get<T>(key)
    const age = Date.now() - (before?.fetchedAtMs ?? 0)
    if (before && !force && age < FRESH_MS) return before
    const now =
      (this.running.get(key) as Promise<Kept<T>> | undefined) ??
      this.ask(key, ask).then(kept => {
        if (before && !isSameRecord(before.value, kept.value)) tell?.(kept)
        return kept
      })
    this.running.set(key, now)
    const settled = now.then(
      kept => {
        this.availability.note(subject, null)
        return kept
      },
      (error: unknown) => {
        this.availability.note(subject, error)
        if (before && keepsOld(error)) return before
        throw error
      },
    )
    const forget = () => this.running.get(key) === now && this.running.delete(key)
    now.then(forget, forget)
    if (!before || force || isNewestWanted) return await settled
    settled.catch(() => {})
    return before
  }
  /** Reads again and reports the answer even if it is unchanged, because the page waits for it. */
  private async readAnew<T>({ subject, family, ask, tell }: Omit<Read<T>, 'force'>): Promise<Kept<T>> {
    const kept = await this.ask(this.keyOf(subject, family), ask)
    this.availability.note(subject, null)
    tell?.(kept)
    return kept
  }

  /** Numbers of commits and lines as git counted them, for forges that don't. Valid only for the same head. */
  private readCounts(place: Place, { headSha, summary }: PullRequestFacts['detail']): PullCounts | undefined {
    const key = this.keyOf({ ...place, number: summary.number }, 'counts')
    const counted = this.kept.get<{ headSha: string; counts: PullCounts }>(key)?.value
    return counted?.headSha === headSha ? counted.counts : undefined
  }
  noteCounts(place: Place, number: number, headSha: string, counts: PullCounts): void {
    const kept = this.kept.get<PullRequestFacts>(this.keyOf({ ...place, number }, 'facts'))
    if (kept?.value.detail.headSha !== headSha || this.readCounts(place, kept.value.detail)) return
    this.kept.put(this.keyOf({ ...place, number }, 'counts'), { headSha, counts })
    this.backend.emit('git:pull-request', this.toDetail(place, kept))
  }
  toDetail(place: Place, { value, fetchedAtMs }: Kept<PullRequestFacts>): PullRequestDetail {
    const { forge, instance } = place.repo
    const { detail } = value
    const counts = detail.commits ? undefined : this.readCounts(place, detail)
    const { commits: _commits, ...lines } = counts ?? {}
    const unresolvedThreads =
      detail.summary.unresolvedThreads ?? this.countUnresolved(place, detail.summary.number)
    const summary = { ...detail.summary, ...lines, unresolvedThreads }
    return { ...detail, ...counts, summary, forge, instance, fetchedAtMs }
  }
  /** Counts unresolved threads, because most forges don't. */
  private countUnresolved(place: Place, number: number): number | null {
    const kept = this.kept.get<ToldThreads>(this.keyOf({ ...place, number }, 'threads'))
    return kept?.value.threads.filter(({ isResolved }) => !isResolved).length ?? null
  }
  private tellUnresolved(place: Place, number: number): void {
    const kept = this.kept.get<PullRequestFacts>(this.keyOf({ ...place, number }, 'facts'))
    if (kept && typeof kept.value.detail.summary.unresolvedThreads !== 'number')
      this.backend.emit('git:pull-request', this.toDetail(place, kept))
  }
  isKept(place: Place, number: number): boolean {
    return this.kept.get(this.keyOf({ ...place, number }, 'facts')) !== undefined
  }
  private factsRead(place: Place, number: number): Omit<Read<PullRequestFacts>, 'force'> {
    return {
      subject: { ...place, number },
      family: 'facts',
      ask: () => place.forge.readFacts(place.repo.repoFullName, number),
      tell: kept => {
        this.backend.emit('git:pull-request', this.toDetail(place, kept))
        if (kept.value.detail.summary.merged) this.onMerged(this.about(place, number))
      },
    }
  }
  facts(place: Place, number: number, force: boolean): Promise<Kept<PullRequestFacts>> {
    return this.read({ ...this.factsRead(place, number), force })
  }
  factsAnew(place: Place, number: number): Promise<Kept<PullRequestFacts>> {
    return this.readAnew(this.factsRead(place, number))
  }

  private stateOf(place: Place, number: number): string | undefined {
    const kept = this.kept.get<PullRequestFacts>(this.keyOf({ ...place, number }, 'facts'))
    const { headSha, summary } = kept?.value.detail ?? {}
    return summary && `${headSha} ${summary.updatedAt}`
  }
  /** The pull request's state when each part was last read. */
  private readonly partStates = new Map<string, string | undefined>()
  private async askPart<T>(place: Place, number: number, part: Part, ask: () => Promise<T>): Promise<T> {
    const state = this.stateOf(place, number)
    const answer = await ask()
    // When a pull request is first opened, its parts are read at the same time as its facts.
    this.partStates.set(this.keyOf({ ...place, number }, part), state ?? this.stateOf(place, number))
    return answer
  }
  /** Whether the pull request changed after one of its parts was read. */
  isBehind(place: Place, number: number, part: Part): boolean {
    return this.partStates.get(this.keyOf({ ...place, number }, part)) !== this.stateOf(place, number)
  }

  private about({ repo }: Place, number: number) {
    const { forge, instance, repoFullName } = repo
    return { forge, instance, repoFullName, number }
  }
  private timelineRead(place: Place, number: number): Omit<Read<ToldTimeline>, 'force'> {
    return {
      subject: { ...place, number },
      family: 'timeline',
      ask: () =>
        this.askPart(place, number, 'timeline', () =>
          place.forge.readTimeline(place.repo.repoFullName, number),
        ),
      tell: kept => this.backend.emit('git:pull-request-timeline', this.toTimeline(place, number, kept)),
    }
  }
  private toTimeline(place: Place, number: number, kept: Kept<ToldTimeline>): PullRequestTimelineData {
    return { ...kept.value, ...this.about(place, number), fetchedAtMs: kept.fetchedAtMs }
  }
  async timeline(place: Place, number: number, force: boolean): Promise<PullRequestTimelineData> {
    const kept = await this.read({ ...this.timelineRead(place, number), force })
    return this.toTimeline(place, number, kept)
  }

  private threadsRead(place: Place, number: number): Omit<Read<ToldThreads>, 'force'> {
    return {
      subject: { ...place, number },
      family: 'threads',
      ask: () =>
        this.askPart(place, number, 'threads', async () => {
          const told = await place.forge.readThreads(place.repo.repoFullName, number)
          return { ...told, threads: await this.followLines(place, number, told.threads) }
        }),
      tell: kept => {
        this.backend.emit('git:pull-request-review-threads', this.toThreads(place, number, kept))
        this.tellUnresolved(place, number)
      },
    }
  }
  private toThreads(place: Place, number: number, kept: Kept<ToldThreads>): ReviewThreadsResult {
    return { ...kept.value, ...this.about(place, number), fetchedAtMs: kept.fetchedAtMs }
  }
  async threads(place: Place, number: number, force: boolean): Promise<ReviewThreadsResult> {
    const isFirst = this.countUnresolved(place, number) === null
    const kept = await this.read({ ...this.threadsRead(place, number), force })
    if (isFirst) this.tellUnresolved(place, number)
    return this.toThreads(place, number, kept)
  }

  private checksRead(place: Place, number: number, sha: string): Omit<Read<CheckRun[] | null>, 'force'> {
    return {
      subject: { ...place, number },
      family: `checks ${sha}`,
      ask: () => place.forge.readChecks(place.repo.repoFullName, sha, number),
      tell: kept => this.backend.emit('git:pull-request-checks', this.toChecks(place, number, kept)),
    }
  }
  private toChecks(place: Place, number: number, kept: Kept<CheckRun[] | null>): PullRequestChecks {
    const runs = kept.value ?? []
    return {
      ...this.about(place, number),
      runs,
      status: summarizeChecksStatus(runs),
      ...(!kept.value && { unavailableReason: 'missingCommit' as const }),
      fetchedAtMs: kept.fetchedAtMs,
    }
  }
  async checks(place: Place, number: number, force: boolean): Promise<PullRequestChecks> {
    const { value } = await this.facts(place, number, false)
    const kept = await this.read({ ...this.checksRead(place, number, value.detail.headSha), force })
    return this.toChecks(place, number, kept)
  }
  async commitChecks(place: Place, sha: string, force: boolean): Promise<CheckRun[] | null> {
    const ask = () => place.forge.readChecks(place.repo.repoFullName, sha, null)
    const read = { subject: place, family: `commit ${sha}`, ask, force, isNewestWanted: true }
    return (await this.read(read)).value
  }

  async branchStatus(place: Place, branch: string, force: boolean): Promise<BranchPrStatus> {
    const { repo } = place
    const { forge, instance, repoFullName } = repo
    // The person's own branches may be in a fork.
    const own = repo.remotes.find(({ name }) => name === repo.branchRemote) ?? repo.remotes.at(-1)!
    const toStatus = ({ value, fetchedAtMs }: Kept<PullRequestSummary | null>): BranchPrStatus => ({
      forge,
      instance,
      repoFullName,
      branch,
      pullRequest: value,
      fetchedAtMs,
    })
    const kept = await this.read({
      subject: place,
      family: `branch ${branch}`,
      ask: () => place.forge.findForBranch(repoFullName, own.repoFullName, branch),
      force,
      tell: now => this.backend.emit('git:pr-status', toStatus(now)),
    })
    return toStatus(kept)
  }

  async refreshParts(
    place: Place,
    number: number,
    parts: readonly ('timeline' | 'threads' | 'checks')[],
  ): Promise<void> {
    const { value } = await this.facts(place, number, false)
    const reads = parts.map(async part => {
      if (part === 'timeline') await this.readAnew(this.timelineRead(place, number))
      else if (part === 'threads') await this.readAnew(this.threadsRead(place, number))
      else await this.readAnew(this.checksRead(place, number, value.detail.headSha))
    })
    await Promise.all(reads)
  }

  async viewedFiles(place: Place, number: number, force: boolean): Promise<PullRequestViewedFiles> {
    const ask = () => place.forge.readViewedFiles(place.repo.repoFullName, number)
    const subject = { ...place, number }
    const kept = await this.read({ subject, family: 'viewed', ask, force, isNewestWanted: true })
    return { viewedPaths: kept.value, fetchedAtMs: kept.fetchedAtMs }
  }
  /** Updates the stored marks, so that an older answer doesn't undo them. */
  async noteViewed(place: Place, number: number, paths: readonly string[], viewed: boolean): Promise<void> {
    const key = this.keyOf({ ...place, number }, 'viewed')
    // A running read may still return the old marks.
    await this.running.get(key)?.catch(() => {})
    const before = this.kept.get<string[]>(key)
    const others = before?.value.filter(known => !paths.includes(known))
    if (others) this.kept.put(key, viewed ? [...others, ...paths] : others)
  }
  async options(place: Place): Promise<PullRequestMetadataOptions> {
    const ask = () => place.forge.readOptions(place.repo.repoFullName)
    return (await this.read({ subject: place, family: 'options', ask, force: false })).value
  }

  private toList(
    { repo }: Place,
    filter: PullRequestFilter,
    { value, fetchedAtMs }: Kept<Lists>,
    rateLimited = false,
  ): PullRequestList {
    const { forge, instance, repoFullName } = repo
    const pullRequests = value[filter] ?? []
    return { forge, instance, repoFullName, filter, pullRequests, rateLimited, fetchedAtMs }
  }
  private tellLists(place: Place, kept: Kept<Lists>, before?: Lists): void {
    for (const filter of PULL_REQUEST_FILTERS)
      if (kept.value[filter] && !isDeepStrictEqual(kept.value[filter], before?.[filter]))
        this.backend.emit('git:pull-requests', this.toList(place, filter, kept))
  }
  /** Reads all lists of a project in one request. Long ones are completed in the background. */
  async list(place: Place, filter: PullRequestFilter, force: boolean): Promise<PullRequestList> {
    const { repoFullName } = place.repo
    const wanted = [{ repoFullName, filters: PULL_REQUEST_FILTERS }]
    let isLimited = false
    const kept = await this.read<Lists>({
      subject: place,
      family: 'lists',
      force,
      ask: async () => {
        const [lists] = await place.forge.readLists(wanted, FIRST_PAGE).catch((error: ForgeError) => {
          isLimited = error.kind === 'rateLimited'
          throw error
        })
        if (!lists || !Object.keys(lists).length)
          throw new ForgeError('notFound', `${repoFullName} wasn't found, or your account can't see it.`)
        const before = this.kept.get<Lists>(this.keyOf(place, 'lists'))?.value
        return withRest(this.given.leaveOut(place.repo, lists), before)
      },
      tell: now => this.tellLists(place, now),
    })
    const longest = Math.max(...Object.values(kept.value).map(list => list.length))
    // Beyond the first page, closed entries are only noticed by reading the whole list.
    const isOld = Date.now() - (this.completedAt.get(placeKey(place.repo)) ?? 0) > WHOLE_MS
    if (longest === FIRST_PAGE || (longest > FIRST_PAGE && isOld))
      void this.completeLists(place).catch(() => {})
    return this.toList(place, filter, kept, isLimited)
  }
  private readonly completing = new Set<string>()
  private readonly completedAt = new Map<string, number>()
  private async completeLists(place: Place): Promise<void> {
    const key = placeKey(place.repo)
    if (this.completing.has(key)) return
    this.completing.add(key)
    try {
      const wanted = [{ repoFullName: place.repo.repoFullName, filters: PULL_REQUEST_FILTERS }]
      const [lists] = await place.forge.readLists(wanted, MOST)
      if (!lists) return
      this.completedAt.set(key, Date.now())
      this.takeLists(place, this.given.leaveOut(place.repo, lists))
    } finally {
      this.completing.delete(key)
    }
  }
  /** Reads the lists of several projects of one account in one request. */
  async listTogether(places: readonly Place[]): Promise<void> {
    const question = ++this.lastQuestion
    const wanted = places.map(({ repo }) => ({
      repoFullName: repo.repoFullName,
      filters: PULL_REQUEST_FILTERS,
    }))
    try {
      const lists = await places[0]!.forge.readLists(wanted, FIRST_PAGE)
      for (const [i, place] of places.entries()) {
        const key = this.keyOf(place, 'lists')
        const found = lists[i] && this.given.leaveOut(place.repo, lists[i])
        if (!found || !Object.keys(found).length || (this.answered.get(key) ?? 0) > question) continue
        this.answered.set(key, question)
        this.takeLists(place, withRest(found, this.kept.get<Lists>(key)?.value))
        this.availability.note(place, null)
      }
    } catch (error) {
      for (const place of places) this.availability.note(place, error)
    }
  }
  /** Removes the review request at once, before the forge does. */
  noteReview(place: Place, { detail }: PullRequestFacts): void {
    this.given.note(place.repo, detail.summary)
    const kept = this.kept.get<Lists>(this.keyOf(place, 'lists'))
    if (kept) this.takeLists(place, this.given.leaveOut(place.repo, kept.value))
    this.onReviewed(place, detail.summary.number)
  }
  private takeLists(place: Place, lists: Lists): void {
    const key = this.keyOf(place, 'lists')
    const before = this.kept.get<Lists>(key)?.value
    this.tellLists(place, this.kept.put(key, { ...before, ...lists }), before)
  }
}
