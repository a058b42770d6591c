import type { GitFileTexts } from '@shared/contract/git.ts'
import type { PullRequestCommit } from '@shared/pull-requests/records.ts'
import type { PullRequestDiff, ReviewLineComment } from '@shared/pull-requests/reviews.ts'
import { gitClient } from '../git/git-client.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import type { PullRequestFacts } from './forges/forge.ts'
import type { Place, PullReader } from './pull-reader.ts'
import { siblingUrl } from './project-repos.ts'

/** A diff of more files is read on the forge, or in parts. */
const MAX_FILES = 3000

interface Range {
  cwd: string
  headSha: string
  baseSha: string
}

/** What git itself can tell of a pull request: quicker than any forge, and whole. */
export class LocalPulls {
  /** The commits of the last head of each, once they are here. */
  private readonly fetched = new Map<string, { wanted: string; range: Promise<Range> }>()

  constructor(
    private readonly reader: PullReader,
    private readonly accounts: ForgeAccounts,
  ) {}

  /** Makes sure that the commits are here. */
  async range(place: Place, number: number, force: boolean): Promise<Range> {
    const { value } = await this.reader.facts(place, number, force)
    const key = `${place.repo.root}#${number}`
    const wanted = `${value.detail.headSha} ${value.baseSha}`
    const known = this.fetched.get(key)
    if (known?.wanted === wanted) return await known.range
    const range = this.fetch(place, number, value)
    this.fetched.set(key, { wanted, range })
    range.catch(() => this.fetched.delete(key))
    return await range
  }
  private async fetch(place: Place, number: number, facts: PullRequestFacts): Promise<Range> {
    const { repo, forge, cwd } = place
    const { headSha, headRef, baseRef, headRepoFullName, isCrossRepository } = facts.detail
    const isFork = isCrossRepository && headRepoFullName
    const shas = await gitClient.run('fetchPull', {
      cwd: repo.root,
      number,
      headSha,
      baseSha: facts.baseSha,
      baseRef,
      remote: repo.remote,
      pullRef: forge.pullRef(number),
      headUrl: isFork ? siblingUrl(repo, headRepoFullName) : null,
      headRef,
      login: await this.accounts.gitLogin(repo),
    })
    return { cwd, ...shas }
  }

  async diff(place: Place, number: number, force: boolean): Promise<PullRequestDiff> {
    const range = await this.range(place, number, force)
    const diff = await gitClient.run('readPullDiff', range)
    if (!diff) throw new Error('The commits of this pull request are no longer here. Refresh it.')
    const omittedFileCount = Math.max(0, diff.files.length - MAX_FILES)
    return {
      headSha: diff.headSha,
      baseSha: diff.mergeBaseSha ?? diff.baseSha,
      files: diff.files.slice(0, MAX_FILES),
      omittedFileCount,
    }
  }
  private readonly parting = new Map<string, Promise<string>>()
  async fileTexts(
    place: Place,
    number: number,
    file: { path: string; previousPath: string | null },
  ): Promise<GitFileTexts> {
    const range = await this.range(place, number, false)
    const key = `${range.baseSha} ${range.headSha}`
    // The files are read one by one; where both lines part is looked for once.
    const base = this.parting.get(key) ?? this.diff(place, number, false).then(({ baseSha }) => baseSha)
    this.parting.set(key, base)
    base.catch(() => this.parting.delete(key))
    if (this.parting.size > 100) this.parting.delete(this.parting.keys().next().value!)
    return await gitClient.run('readRefFile', {
      cwd: place.cwd,
      baseSha: await base,
      headSha: range.headSha,
      ...file,
    })
  }
  async commits(place: Place, number: number, force: boolean): Promise<PullRequestCommit[]> {
    return await gitClient.run('readPullCommits', await this.range(place, number, force))
  }

  /** Names the comment that the forge would refuse, before any of them is sent. */
  async requireShown(
    place: Place,
    number: number,
    commitId: string,
    comments: readonly ReviewLineComment[],
  ): Promise<void> {
    if (!comments.length) return
    const range = await this.range(place, number, false)
    const shown = await gitClient.run('readShownLines', { ...range, headSha: commitId }).catch(() => null)
    // Without an answer the forge itself decides.
    if (!shown) return
    for (const { path, line, startLine, side, startSide = side } of comments) {
      const ranges = shown[path] ?? []
      const has = (wanted: number, on: 'LEFT' | 'RIGHT') =>
        ranges.some(hunk => wanted >= hunk[on][0] && wanted <= hunk[on][1])
      if (has(line, side) && (!startLine || has(startLine, startSide))) continue
      throw new Error(
        `Line ${line} of ${path} is no longer part of the changes. Nothing was sent: move this comment to another line or discard it.`,
      )
    }
  }
}
