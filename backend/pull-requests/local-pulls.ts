import { reasonOf } from '@shared/errors.ts'
import { setTimeout as sleep } from 'node:timers/promises'
import type { GitDiffFile, GitFileTexts, GitRefDiff } from '@shared/contract/git.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { pullRequestPlace } from '@shared/remote-places.ts'
import type { PullRequestCommit } from '@shared/pull-requests/records.ts'
import type {
  FoundLine,
  PullRequestDiff,
  ReviewLineComment,
  WantedLines,
} from '@shared/pull-requests/reviews.ts'
import { pullClient } from './git/pull-client.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import type { PlacedComment, PullRequestFacts, ToldThread } from './forges/forge.ts'
import { cloneAddress } from './forges/http.ts'
import { placeComment } from './place-comment.ts'
import type { Place, PullReader } from './pull-reader.ts'
import { siblingUrl } from './project-repos.ts'

/** Number of files after which a diff is cut off. */
const MAX_FILES = 3000
const MAX_DIFFS = 30
/** How long comments wait for a fetch. After that, they are shown at their old lines. */
const PATIENCE_MS = 5000

const keyOf = ({ repo }: Place, number: number) => `${repo.root}\0${pullRequestId({ ...repo, number })}`

interface Range {
  cwd: string
  headSha: string
  baseSha: string
}

/**
 * Moves a thread to where its last and its first line were found. Null means that the commit to which they belong isn't here;
 * then the new side's lines are unknown, while those of the old side hardly ever move.
 */
function moveThread({ writtenAt: _, ...thread }: ToldThread, found?: FoundLine[] | null): ToldThread {
  if (found === undefined || (!found && thread.side === 'LEFT')) return thread
  const [last, first] = found ?? []
  if (!last || last.isChanged) return { ...thread, line: null, outdated: true }
  return { ...thread, path: last.path, line: last.line, startLine: thread.startLine && first!.line }
}

/** Reads the commits, files and diffs of pull requests with git. That is faster than asking the forges, and has no limits. */
export class LocalPulls {
  /** For each pull request, the latest fetch of its commits. */
  private readonly fetched = new Map<string, { wanted: string; range: Promise<Range> }>()

  /** For each pull request, the commits that were fetched last. */
  private readonly here = new Map<string, Range>()

  constructor(
    private readonly reader: PullReader,
    private readonly accounts: ForgeAccounts,
  ) {}

  private readonly coming = new Map<string, Promise<Error | null>>()
  /** Begins to fetch the commits of a pull request in advance, because the page will soon need them. */
  prepare(place: Place, number: number): void {
    const key = keyOf(place, number)
    const pullRef = place.forge.pullRef(number)
    if (!pullRef || this.fetched.has(key) || this.coming.has(key)) return
    const { root, remote } = place.repo
    const wanted = {
      place: pullRequestPlace(place.cwd, pullRequestId({ ...place.repo, number })),
      cwd: root,
      number,
      remote,
      pullRef,
    }
    const fetch = this.accounts
      .gitLogin(place.repo)
      .then(login => pullClient.run('fetchPullRef', { ...wanted, login }))
      .catch((error: Error) => error)
      .finally(() => this.coming.delete(key))
    this.coming.set(key, fetch)
  }

  /** Returns the commits of a pull request, and fetches them if they are missing here. */
  async range(place: Place, number: number, force: boolean): Promise<Range> {
    const { value } = await this.reader.facts(place, number, force)
    const key = keyOf(place, number)
    const wanted = `${value.detail.headSha} ${value.baseSha}`
    const known = this.fetched.get(key)
    if (known?.wanted === wanted) return await known.range
    const range = this.fetch(place, number, value)
    this.fetched.set(key, { wanted, range })
    range.then(
      found => this.here.set(key, found),
      () => this.fetched.delete(key),
    )
    return await range
  }
  private async fetch(place: Place, number: number, facts: PullRequestFacts): Promise<Range> {
    const { repo, forge, cwd } = place
    // If the person has stopped the earlier fetch, this request ends, too. After any other failure, the fetch is tried again.
    const failure = await this.coming.get(keyOf(place, number))
    if (reasonOf(failure) === 'stopped') throw failure
    const { headSha, headRef, baseRef, headRepoFullName, isCrossRepository } = facts.detail
    const isFork = isCrossRepository && headRepoFullName
    const shas = await pullClient.run('fetchPull', {
      place: pullRequestPlace(cwd, pullRequestId({ ...repo, number })),
      cwd: repo.root,
      number,
      headSha,
      baseSha: facts.baseSha,
      baseRef,
      remote: repo.remote,
      pullRef: forge.pullRef(number),
      mergeRef: forge.mergeRef?.(number) ?? null,
      headUrl: isFork ? siblingUrl(repo, headRepoFullName) : null,
      headRef,
      webUrl: cloneAddress(repo, repo.repoFullName),
      login: await this.accounts.gitLogin(repo),
    })
    return { cwd, ...shas }
  }

  /** Records in the repository that a forge has merged a pull request, so that its commits count as merged before the next pull. */
  noteMerged = (place: Place, number: number, facts: PullRequestFacts): void => {
    const { baseRef: branch, headSha } = facts.detail
    const note = (head: string) => pullClient.run('noteArrived', { cwd: place.repo.root, head, branch })
    // Fetches the pull request's last commit, which may be a reviewer's. Git needs it to tell which of a worktree's commits it
    // contains.
    this.fetch(place, number, facts)
      .then(
        range => note(range.headSha),
        () => note(headSha),
      )
      .catch((error: unknown) => console.error('[git] a merge could not be noted:', error))
  }

  private count(place: Place, number: number, headSha: string, files: readonly GitDiffFile[]): void {
    const sum = (key: 'additions' | 'deletions') => files.reduce((total, file) => total + file[key], 0)
    const lines = { additions: sum('additions'), deletions: sum('deletions'), changedFiles: files.length }
    void this.commits(place, number)
      .then(({ length }) => this.reader.noteCounts(place, number, headSha, { ...lines, commits: length }))
      .catch(() => {})
  }
  /** Finds the current lines of comments, for forges that don't update them after a push. */
  followLines = async (place: Place, number: number, threads: ToldThread[]): Promise<ToldThread[]> => {
    const from = new Set(threads.flatMap(({ writtenAt }) => writtenAt ?? []))
    if (!from.size) return threads
    const coming = this.range(place, number, false)
    const range = await Promise.race([coming.catch(() => undefined), sleep(PATIENCE_MS, null)])
    // The fetch takes too long. The comments are shown at their old lines, and read again once the fetch is done.
    if (range === null)
      void coming.then(() => this.reader.refreshParts(place, number, ['threads'])).catch(() => {})
    const found = new Map<ToldThread, FoundLine[] | null>()
    for (const commit of from) {
      if (!range || commit === range.headSha) continue
      const own = threads.filter(({ line, writtenAt }) => writtenAt === commit && line !== null)
      const lines = own.flatMap(({ line, path, side, startLine }) => [
        { path, side, line: line! },
        { path, side, line: startLine ?? line! },
      ])
      const wanted = { cwd: place.repo.root, baseSha: range.baseSha, from: commit, to: range.headSha, lines }
      const now = await pullClient.run('findLines', wanted).catch(() => null)
      for (const [i, thread] of own.entries()) found.set(thread, now && now.slice(2 * i, 2 * i + 2))
    }
    return threads.map(thread => moveThread(thread, found.get(thread)))
  }

  async findLines(
    place: Place,
    number: number,
    { path, side, lines, ...commits }: WantedLines,
  ): Promise<FoundLine[] | null> {
    const { baseSha } = await this.range(place, number, false)
    const wanted = lines.map(line => ({ path, side, line }))
    return await pullClient.run('findLines', { cwd: place.repo.root, baseSha, ...commits, lines: wanted })
  }

  /** The last diffs, cached by their commits, because showing a file needs them again. */
  private readonly diffs = new Map<string, Promise<GitRefDiff>>()
  private readDiff(range: Range): Promise<GitRefDiff> {
    const key = `${range.baseSha} ${range.headSha}`
    const known = this.diffs.get(key)
    if (known) return known
    const diff = pullClient.run('readPullDiff', range).then(found => {
      if (!found) throw new Error('The commits of this pull request are no longer here. Refresh it.')
      return found
    })
    this.diffs.set(key, diff)
    diff.catch(() => this.diffs.delete(key))
    if (this.diffs.size > MAX_DIFFS) this.diffs.delete(this.diffs.keys().next().value!)
    return diff
  }
  /** Reads the diff of a pull request. Its commits aren't asked for again, because the page has just done that. */
  async diff(place: Place, number: number): Promise<PullRequestDiff> {
    const diff = await this.readDiff(await this.range(place, number, false))
    // Some forges shorten commit ids. The diff gets the same form, because the page compares them.
    const { commits, headSha: told } = (await this.reader.facts(place, number, false)).value.detail
    const headSha = told && diff.headSha.startsWith(told) ? told : diff.headSha
    if (!commits) this.count(place, number, headSha, diff.files)
    return {
      headSha,
      baseSha: diff.mergeBaseSha ?? diff.baseSha,
      files: diff.files.slice(0, MAX_FILES),
      omittedFileCount: Math.max(0, diff.files.length - MAX_FILES),
    }
  }
  async fileTexts(
    place: Place,
    number: number,
    file: { path: string; previousPath: string | null },
  ): Promise<GitFileTexts> {
    const range = await this.range(place, number, false)
    const { baseSha, mergeBaseSha } = await this.readDiff(range)
    return await pullClient.run('readRefFile', {
      cwd: place.cwd,
      baseSha: mergeBaseSha ?? baseSha,
      headSha: range.headSha,
      ...file,
    })
  }
  async commits(place: Place, number: number): Promise<PullRequestCommit[]> {
    return await pullClient.run('readPullCommits', await this.range(place, number, false))
  }

  async place(
    place: Place,
    number: number,
    commitId: string,
    comments: readonly ReviewLineComment[],
  ): Promise<PlacedComment[]> {
    if (!comments.length) return []
    const read = (range: Range) =>
      pullClient.run('readShownLines', { ...range, headSha: commitId }).catch(() => null)
    // If the commit that was commented on is here, newer ones needn't be fetched.
    const here = this.here.get(keyOf(place, number))
    const shown = (here && (await read(here))) ?? (await read(await this.range(place, number, false)))
    // The commit can't be found here, so the forge has to check the lines.
    if (!shown) return comments.map(comment => ({ ...comment, previousPath: null, at: null, startsAt: null }))
    return comments.map(comment => placeComment(shown, comment))
  }
}
