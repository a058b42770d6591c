import { forgeDisplayName, isSameForge, resolveForgeRef } from '@shared/forge-refs.ts'
import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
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
import { pullClient } from './git/pull-client.ts'
import {
  findRepoOfRemote,
  isPlainName,
  type ProjectRepo,
  type ProjectRepos,
  siblingUrl,
} from './project-repos.ts'

/** Age from which an answer is refreshed. The old one is still returned at once, and the new one follows as an event. */
const FRESH_MS = 15_000
/** How many entries of a list are read first. The page shows 25 at once, and the rest is read afterwards. */
const FIRST_PAGE = 100
const MOST = 1000
const WHOLE_MS = 5 * 60_000

export interface Place {
  cwd: string
  repo: ProjectRepo
  forge: Forge
  login: string
}
/** A pull request, and a folder of its repository. */
export interface OfPull extends PullRequestName {
  cwd: string
}
export type PullCounts = Pick<PullRequestDetail, 'commits' | 'additions' | 'deletions' | 'changedFiles'>
/** Parts of a pull request that are read separately. */
type Part = 'timeline' | 'threads' | 'checks'
interface Read<T> {
  subject: Subject
  family: string
  ask: () => Promise<T>
  force: boolean
  /**
   * True waits for a new answer, because no event reports one that comes later. If the forge can't be reached, the old one is
   * returned.
   */
  isNewestWanted?: boolean
  /** Called when the new answer differs from the stored one. */
  tell?: (kept: Kept<T>) => void
}

const placeKey = ({ forge, instance, repoFullName }: ForgeRepo) => `${forge}:${instance}/${repoFullName}`
/** Compares a record with a stored one. Storing removes undefined fields, so the new one loses them for the comparison. */
const isSameRecord = (a: unknown, b: unknown) => isDeepStrictEqual(a, JSON.parse(JSON.stringify(b)))
/**
 * Tells if a stored answer is still valid after an error. It is if the forge couldn't be reached, but not if it says "not found".
 */
const keepsOld = (error: unknown) =>
  error instanceof ForgeError && /^(offline|failed|rateLimited|unauthorized)$/.test(error.kind)

/** Adds the rest of a list, as it was read before, to a new first page. */
function withRest(lists: Lists, before: Lists = {}): Lists {
  const whole = PULL_REQUEST_FILTERS.flatMap(filter => {
    const now = lists[filter]
    if (!now) return []
    const known = new Set(now.map(({ number }) => number))
    const last = now.length < FIRST_PAGE ? '' : now.at(-1)!.updatedAt
    // Entries are sorted by their last change. One that should be on the new page but isn't there was closed, so it is left out.
    const rest = (before[filter] ?? []).filter(
      ({ number, updatedAt }) => updatedAt <= last && !known.has(number),
    )
    return [[filter, [...now, ...rest]]]
  })
  return Object.fromEntries(whole)
}

/** Reads pull requests. Returns stored answers at once, refreshes them in the background, and tells the page what has changed. */
export class PullReader {
  readonly given = new GivenReviews()
  private readonly running = new Map<string, Promise<Kept<unknown>>>()

  /** Finds the current lines of comments, for forges that don't update them after a push. */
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
  /** Called for each response of the forge with a merged pull request, even if it was merged long ago. */
  noteMerged: (place: Place, number: number, facts: PullRequestFacts) => void = () => {}
  onReviewed: (place: Place, number: number) => void = () => {}

  /** Finds the forge and the repository that a folder belongs to. Null if no forge is known there. */
  async find(cwd: string): Promise<Place | null> {
    const repo = await this.repos.find(cwd)
    return repo && (await this.connect(cwd, repo))
  }
  /** Works like `find`, but for something that is posted in the person's name. Fails if no forge is known. */
  async findToChange(cwd: string): Promise<Place> {
    return await this.connect(cwd, (await this.require(cwd)).repo, true)
  }
  /**
   * Finds the forge and the repository of a pull request. It is one of those to which the folder's remotes lead, but not always the
   * one that `find` returns: that changes when the folder gets a remote to the original of a fork. `isChange` tells that something
   * will be posted in the person's name.
   */
  async findPull({ cwd, repoFullName, number, ...rest }: OfPull, isChange = false): Promise<Place> {
    const name = { ...resolveForgeRef(rest), repoFullName, number }
    const repo = (await this.repos.findNamed(cwd, name)) ?? (await this.findRenamed(cwd, name))
    if (repo) return await this.connect(cwd, repo, isChange)
    const text = repoFullName
      ? `This folder has no remote for ${repoFullName}, so pull request ${number} of that repository can't be reached from here. Add one with “git remote add”, or open the pull request at ${forgeDisplayName(name)}.`
      : `It isn't known to which repository pull request ${number} belongs. Open it again from the list.`
    const error = new ForgeError('notFound', text)
    this.availability.note({ cwd, repo: name as ForgeRepo, number }, error)
    throw error
  }
  /** For each name under which nothing was found, and each remote's repository, whether both are the same. */
  private readonly renamed = new Map<string, boolean>()
  /**
   * Finds a repository by its former name, which tasks and open panes may still use after the folder's remote got a new address.
   * The forge answers to both names.
   */
  private async findRenamed(cwd: string, name: PullRequestName): Promise<ProjectRepo | null> {
    const repo = await this.repos.find(cwd)
    const { number, repoFullName } = name
    if (!repo || !isSameForge(repo, name)) return null
    const place = await this.connect(cwd, repo)
    const key = `${repoFullName} ${placeKey(repo)} ${place.login}`
    const isSame = this.renamed.get(key) ?? (await this.isAlsoCalled(place, number, repoFullName))
    this.renamed.set(key, isSame)
    return isSame ? { ...repo, repoFullName, url: siblingUrl(repo, repoFullName) } : null
  }
  private async connect(cwd: string, repo: ProjectRepo, isChange = false): Promise<Place> {
    try {
      const { forge, account } = await this.accounts.requireConnection(repo, { isChange })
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
  /** For each key, the number of the latest request that was answered. */
  private readonly answered = new Map<string, number>()
  /**
   * Sends a request. If a newer one has been answered meanwhile, this answer is ignored, because it could undo what the person
   * has just done.
   */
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
  /** Reads something again, and reports the answer even if it is unchanged, because the page waits for it. */
  private async readAnew<T>({ subject, family, ask, tell }: Omit<Read<T>, 'force'>): Promise<Kept<T>> {
    const kept = await this.ask(this.keyOf(subject, family), ask)
    this.availability.note(subject, null)
    tell?.(kept)
    return kept
  }

  /**
   * Returns the numbers of commits and lines as git has counted them, for forges that don't report them. They are only valid for
   * the same commit.
   */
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
    // After a repository was renamed, the forge may tell its new name. The page knows it by the remote's.
    const { repoFullName } = place.repo
    const summary = { ...detail.summary, ...lines, repoFullName, unresolvedThreads }
    return { ...detail, ...counts, summary, forge, instance, fetchedAtMs }
  }
  /** Counts the unresolved threads, because most forges don't report their number. */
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
      ask: async () => {
        const facts = await place.forge.readFacts(place.repo.repoFullName, number)
        if (facts.detail.summary.merged) this.noteMerged(place, number, facts)
        return facts
      },
      tell: kept => {
        this.backend.emit('git:pull-request', this.toDetail(place, kept))
        if (!kept.value.detail.summary.merged) return
        this.onMerged(this.about(place, number), name => this.isAlsoCalled(place, number, name))
      },
    }
  }
  /**
   * Asks the forge if a repository also has another name, because it may have been renamed. Forges answer to a former name, too, but
   * with a pull request's present address. `number` is any pull request of the repository.
   */
  async isAlsoCalled(place: Place, number: number, name: string): Promise<boolean> {
    if (!isPlainName(name)) return false
    try {
      const names = [place.repo.repoFullName, name]
      const found = await Promise.all(names.map(one => place.forge.readFacts(one, number)))
      const [here, there] = found.map(({ detail }) => detail.summary.htmlUrl)
      return here !== '' && here === there
    } catch (error) {
      // A repository that the account can't read isn't this one, because this one is readable.
      if (keepsOld(error) || !(error instanceof ForgeError)) throw error
      return false
    }
  }
  facts(place: Place, number: number, force: boolean): Promise<Kept<PullRequestFacts>> {
    return this.read({ ...this.factsRead(place, number), force })
  }
  factsAnew(place: Place, number: number): Promise<Kept<PullRequestFacts>> {
    return this.readAnew(this.factsRead(place, number))
  }

  private stateOf(place: Place, number: number, part: Part): string | undefined {
    const kept = this.kept.get<PullRequestFacts>(this.keyOf({ ...place, number }, 'facts'))
    const { headSha, summary } = kept?.value.detail ?? {}
    return summary && `${headSha} ${summary.updatedAt}${part === 'checks' ? ` ${summary.checks}` : ''}`
  }
  /** For each part of a pull request, the state in which the pull request was when the part was read. */
  private readonly partStates = new Map<string, string | undefined>()
  private async askPart<T>(place: Place, number: number, part: Part, ask: () => Promise<T>): Promise<T> {
    const state = this.stateOf(place, number, part)
    const answer = await ask()
    // When a pull request is opened for the first time, its parts are read at the same time as its main record. So the state may
    // only be known now.
    this.partStates.set(this.keyOf({ ...place, number }, part), state ?? this.stateOf(place, number, part))
    return answer
  }
  /** Tells if a pull request has changed since one of its parts was read. */
  isBehind(place: Place, number: number, part: Part): boolean {
    return this.partStates.get(this.keyOf({ ...place, number }, part)) !== this.stateOf(place, number, part)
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
      ask: () =>
        this.askPart(place, number, 'checks', () =>
          place.forge.readChecks(place.repo.repoFullName, sha, number),
        ),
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
    const toStatus = ({ value, fetchedAtMs }: Kept<PullRequestSummary | null>): BranchPrStatus => ({
      forge,
      instance,
      repoFullName,
      branch,
      // After a rename, the forge tells the new name. The page could open nothing by it.
      pullRequest: value && { ...value, repoFullName },
      fetchedAtMs,
    })
    const kept = await this.read({
      subject: place,
      family: `branch ${branch}`,
      ask: async () => {
        // The branch may be pushed to the person's fork, and have another name there.
        const target = await pullClient.run('readPushTarget', { cwd: place.cwd, branch })
        const headRepo = target && findRepoOfRemote(repo, target.remote)
        if (!headRepo) return null
        return await place.forge.findForBranch(
          repoFullName,
          headRepo,
          target.ref.replace(/^refs\/heads\//, ''),
        )
      },
      force,
      tell: now => this.backend.emit('git:pr-status', toStatus(now)),
    })
    return toStatus(kept)
  }

  async refreshParts(place: Place, number: number, parts: readonly Part[]): Promise<void> {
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
  /** Updates the stored marks of viewed files. Otherwise, an older answer of the forge would undo them. */
  async noteViewed(place: Place, number: number, paths: readonly string[], viewed: boolean): Promise<void> {
    const key = this.keyOf({ ...place, number }, 'viewed')
    // Waits for a running request, because it may still return the old marks.
    await this.running.get(key)?.catch(() => {})
    const before = this.kept.get<string[]>(key)
    const others = before?.value.filter(known => !paths.includes(known))
    if (others) this.kept.put(key, viewed ? [...others, ...paths] : others)
  }
  async options(place: Place, text?: string): Promise<PullRequestMetadataOptions> {
    const { searchOptions } = place.forge
    if (text && searchOptions) return await searchOptions(place.repo.repoFullName, text)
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
    const pullRequests = (value[filter] ?? []).map(one => ({ ...one, repoFullName }))
    return { forge, instance, repoFullName, filter, pullRequests, rateLimited, fetchedAtMs }
  }
  private tellLists(place: Place, kept: Kept<Lists>, before?: Lists): void {
    for (const filter of PULL_REQUEST_FILTERS)
      if (kept.value[filter] && !isDeepStrictEqual(kept.value[filter], before?.[filter]))
        this.backend.emit('git:pull-requests', this.toList(place, filter, kept))
  }
  /** Reads all lists of a project with one request. Long ones are completed in the background. */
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
    // Beyond the first page, an entry that was closed is only noticed when the whole list is read.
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
  /** Reads the lists of several projects that use the same account, with one request. */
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
  /** Removes a pull request from the list of those that wait for the person's review. The forge does that only later. */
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
