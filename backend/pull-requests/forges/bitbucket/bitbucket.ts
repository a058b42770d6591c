/*
 * Connects the app to Bitbucket by building a Forge whose methods all share one HTTP client and
 * one remembered account. Lists come page by page through readAll, and the functions of
 * read-records turn the answers into the shared shapes. Every change goes through change, which
 * picks the request by its kind and hands merges and reviews to functions of their own. Actions
 * tied to a certain commit first read the pull request again and pass its current head to
 * requireSeen. What Bitbucket doesn't have is answered with empty values or an error.
 */
import { type ForgeRef, isDefaultForgeHost } from '@shared/forge-refs.ts'
import { summarizeChecksStatus } from '@shared/pull-requests/checks.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { PullRequestMergeRequest } from '@shared/pull-requests/records.ts'
import type { ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import {
  type ChangeResult,
  type Forge,
  type Lists,
  type PlacedComment,
  type PlacedReview,
  type PullRequestChange,
  type PullRequestFacts,
  requireSeen,
  sendInParts,
  toTime,
  toTimeOrNull,
  type WantedLists,
} from '../forge.ts'
import { ForgeError, ForgeHttp, refusalText, webBase } from '../http.ts'
import {
  nameOf,
  pictureOf,
  readActivity,
  readCheck,
  readCommit,
  readMergeMethods,
  readSummary,
  readThreads,
  STRATEGIES,
} from './read-records.ts'
import type {
  AccountRecord,
  ActivityRecord,
  CommentRecord,
  CommitRecord,
  PullRecord,
  RepositoryRecord,
  StatusRecord,
} from './records.ts'

/**
 * Entries asked for in one page. submitReview also uses it as the number of recent comments to
 * search.
 */
const PAGE = 50
/** How often the state of a merge is read. Bitbucket answers before a long merge is done. */
const MERGE_LOOKS = 30
/**
 * With 30 looks this gives a merge about half a minute, plus the time of the requests.
 */
const MERGE_LOOK_MS = 1000

/**
 * Pairs the path that gives a verdict with the state that a participant has afterwards. A review
 * event without an entry sends comments only.
 */
const VERDICTS: Partial<Record<ReviewVerdict, { path: string; state: string }>> = {
  approve: { path: 'approve', state: 'approved' },
  requestChanges: { path: 'request-changes', state: 'changes_requested' },
}

const toInline = ({ path, side, line, startLine }: PlacedComment) => ({
  path,
  [side === 'LEFT' ? 'from' : 'to']: line,
  ...(startLine && startLine < line && { [side === 'LEFT' ? 'start_from' : 'start_to']: startLine }),
})

/**
 * The token is sent with every request as the password of Basic authentication, next to the user
 * name.
 */
export function createBitbucket(origin: ForgeRef, token: string, username = ''): Forge {
  const web = webBase(origin)
  const http = new ForgeHttp({
    origin,
    base: isDefaultForgeHost(origin) ? 'https://api.bitbucket.org/2.0' : `${web}/2.0`,
    headers: { Authorization: `Basic ${Buffer.from(`${username}:${token}`).toString('base64')}` },
  })
  const pullPath = (repo: string, number: number) => `/repositories/${repo}/pullrequests/${number}`
  const readRepo = (repo: string) => http.ask<RepositoryRecord>(`/repositories/${repo}`)
  const readPull = (repo: string, number: number) => http.ask<PullRecord>(pullPath(repo, number))

  // Follows the "next" links until there are none or enough entries are found. Whole pages are
  // added, so the list can overshoot: with a limit of 120, three pages bring 150 and the end is
  // cut off. An error on any page fails the whole read.
  async function readAll<T>(path: string, most = 500): Promise<T[]> {
    const found: T[] = []
    // Some callers pass a path that has a query already, and a second question mark would spoil
    // it.
    const start = `${path}${path.includes('?') ? '&' : '?'}pagelen=${PAGE}`
    for (let next: string | undefined = start; next && found.length < most;) {
      const page: { values?: T[]; next?: string } = await http.ask(next)
      found.push(...(page.values ?? []))
      // The link is a full address, so it is turned into a path for this client. A page without a
      // link ends the loop.
      next = page.next && http.ownPath(page.next)
    }
    return found.slice(0, most)
  }
  // The account behind the token, shared by all methods of this forge.
  let me: Promise<AccountRecord> | undefined
  function viewer(): Promise<AccountRecord> {
    // Stores the promise and not the answer, so that calls made at the same time share one
    // request.
    me ??= http.ask<AccountRecord>('/user')
    // Forgets a failed request, or else every later call would get the same old error. The caller
    // still receives the rejection, because the original promise is returned.
    me.catch(() => (me = undefined))
    return me
  }

  async function readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]> {
    const { uuid } = await viewer()
    // Each filter is decided here from the open pull requests, so one read of a repository serves
    // all its lists.
    const fits: Record<PullRequestFilter, (pull: PullRecord) => boolean> = {
      reviewRequested: ({ participants = [], reviewers = [] }) =>
        reviewers.some(reviewer => reviewer.uuid === uuid) &&
        !participants.some(one => one.state && one.user?.uuid === uuid),
      // Bitbucket has no assignees, so this list is always empty.
      assigned: () => false,
      // Compares the account's uuid, as the other filters do, and not a name, which could change.
      yours: ({ author }) => author?.uuid === uuid,
      allOpen: () => true,
    }
    const readOne = async ({ repoFullName, filters }: WantedLists): Promise<Lists> => {
      // The leading plus adds these fields to the usual ones, and reviewRequested needs both. It
      // must be encoded, because a bare plus in a query is read as a space.
      const more = encodeURIComponent('+values.reviewers,+values.participants')
      const path = `/repositories/${repoFullName}/pullrequests?state=OPEN&sort=-updated_on&fields=${more}`
      // The limit applies before the filters do, so a list holds the matches among the most
      // recently updated pull requests and may be shorter than the limit.
      const pulls = await readAll<PullRecord>(path, most)
      const toList = (filter: PullRequestFilter) =>
        pulls.filter(fits[filter]).map(pull => readSummary(pull, repoFullName))
      return Object.fromEntries(filters.map(filter => [filter, toList(filter)]))
    }
    // Repositories are read side by side, and the answers keep the order of the request. If one
    // fails, the whole call fails.
    return await Promise.all(wanted.map(readOne))
  }

  async function readFacts(repoName: string, number: number): Promise<PullRequestFacts> {
    // Statuses are an extra: if they can't be read, the facts come without checks. A failure to
    // read the pull request itself is passed on.
    const [record, statuses] = await Promise.all([
      readPull(repoName, number),
      readAll<StatusRecord>(`${pullPath(repoName, number)}/statuses`).catch(() => []),
    ])
    const { source, destination } = record
    const summary = readSummary(record, repoName)
    const headRepo = source?.repository?.full_name ?? null
    // Also decides the times below: for a closed pull request, the last update stands in for the
    // time of closing and, if merged, of merging.
    const isOpen = summary.state === 'open'
    // Only a clear true counts as a fork. This matters for the rights below, where a fork's branch
    // can be neither pushed to nor deleted.
    const isFork = summary.isCrossRepository === true
    return {
      detail: {
        summary: { ...summary, checks: summarizeChecksStatus(statuses.map(readCheck)) },
        headSha: source?.commit?.hash ?? '',
        headRef: source?.branch?.name ?? '',
        baseRef: destination?.branch?.name ?? '',
        isCrossRepository: isFork,
        headRepoFullName: headRepo,
        body: record.description ?? record.summary?.raw ?? '',
        commits: 0,
        additions: 0,
        deletions: 0,
        changedFiles: 0,
        // Bitbucket tells about conflicts only when it is asked to merge, so an open pull request counts as mergeable.
        mergeable: isOpen ? true : null,
        mergeableState: summary.draft ? 'draft' : isOpen ? 'clean' : 'unknown',
        requestedReviewers: (record.reviewers ?? [])
          .filter(({ uuid }) => !record.participants?.some(one => one.state && one.user?.uuid === uuid))
          .flatMap(reviewer => nameOf(reviewer) ?? []),
        assignees: [],
        milestone: null,
        linkedIssues: [],
        autoMerge: null,
        createdAt: toTime(record.created_on),
        closedAt: isOpen ? null : toTime(record.updated_on),
        mergedAt: summary.merged ? toTime(record.updated_on) : null,
        mergedBy: summary.merged ? nameOf(record.closed_by) : null,
      },
      rights: {
        // The API doesn't say what the person may do, so everything is offered that Bitbucket has.
        merge: true,
        pushHead: !isFork,
        update: true,
        reopen: false,
        label: false,
        mergeMethods: readMergeMethods(record),
        deleteBranchOnMerge: record.close_source_branch ?? false,
        deleteHeadBranch: !isFork,
        enableAutoMerge: false,
        disableAutoMerge: false,
        mergeQueue: false,
        queued: false,
        draft: record.draft !== undefined,
      },
      baseSha: destination?.commit?.hash ?? null,
      headCloneUrl: null,
    }
  }

  // Checks the head, asks for the merge and then waits until Bitbucket reports an end. It returns
  // normally only if the merge went through.
  async function merge(repo: string, number: number, request: PullRequestMergeRequest): Promise<void> {
    const { method, commitTitle, commitMessage, headSha, deleteBranch } = request
    // Must come before the request, since a merge can't be taken back once it is done.
    requireSeen((await readPull(repo, number)).source?.commit?.hash, headSha)
    // A title "Fix" and a message "Details" become "Fix", an empty line and "Details". Empty parts
    // are dropped, and if both are empty no message is sent at all.
    const message = [commitTitle, commitMessage].filter(Boolean).join('\n\n')
    const { headers } = await http.send(`${pullPath(repo, number)}/merge`, {
      method: 'POST',
      body: {
        type: 'pullrequest',
        close_source_branch: deleteBranch,
        merge_strategy: STRATEGIES[method],
        ...(message && { message }),
      },
    })
    // A long merge is answered with the address of a task to watch. Without one there is nothing
    // to wait for.
    const task = http.ownPath(headers.get('location') ?? '')
    if (!task) return
    for (let look = 0; look < MERGE_LOOKS; look++) {
      // Waits before each look, the first one included, because the merge has only just begun.
      await new Promise(done => setTimeout(done, MERGE_LOOK_MS))
      const answer = await http.ask<{ task_status?: string }>(task)
      if (answer.task_status === 'SUCCESS') return
      // A failed merge has no status, but an error, which may come with the HTTP status of a success.
      if (answer.task_status !== 'PENDING')
        throw new ForgeError('failed', refusalText(answer) || 'Bitbucket could not merge it.')
    }
    // Giving up stops only the waiting. The merge goes on at Bitbucket and may still succeed, so
    // this error doesn't mean that nothing was merged.
    throw new ForgeError('failed', 'Bitbucket is still merging it. Refresh in a moment.')
  }

  // Bitbucket has no single request for a review, so it is sent as separate comments followed by
  // the verdict.
  async function submitReview(repo: string, number: number, review: PlacedReview): Promise<void> {
    const path = pullPath(repo, number)
    const { body: summary, comments, commitId, event } = review
    const [{ participants = [], source }, { uuid }] = await Promise.all([readPull(repo, number), viewer()])
    // Only line comments depend on a certain commit. A summary or verdict alone is sent whatever
    // the head is now.
    if (comments.length) requireSeen(source?.commit?.hash, commitId)
    const verdict = VERDICTS[event]
    // Bitbucket refuses a verdict that the person has given already.
    const isGiven = participants.some(({ state, user }) => user?.uuid === uuid && state === verdict?.state)
    // The line comments come first and the summary last. The summary has no place in a file, which
    // makes it a general comment.
    const texts = [
      ...comments.map(comment => ({ content: { raw: comment.body }, inline: toInline(comment) })),
      ...(summary ? [{ content: { raw: summary } }] : []),
    ]
    // Recognises the comments of this review by author and exact text, because their ids aren't
    // kept while sending. An earlier comment by the same person with the same text matches too.
    const isSame = ({ content, user }: CommentRecord) =>
      user?.uuid === uuid && texts.some(text => text.content.raw === content?.raw)
    await sendInParts(
      texts,
      async () => {
        // Sent one after another, so that they appear in order and the first error stops the rest.
        for (const body of texts) await http.ask(`${path}/comments`, { method: 'POST', body })
        // The verdict goes last, so none is given if a comment has failed.
        if (verdict && !isGiven) await http.ask(`${path}/${verdict.path}`, { method: 'POST' })
      },
      async () => (await readAll<CommentRecord>(`${path}/comments?sort=-created_on`, PAGE)).filter(isSame),
      ({ id }) => http.ask(`${path}/comments/${id}`, { method: 'DELETE' }),
    )
  }

  /** Returns the people who can be asked for a review. These are the repository's default reviewers. */
  const readPeople = async (repo: string) => {
    const path = `/repositories/${repo}/effective-default-reviewers`
    // A failed read counts as no people. The list of reviewers on offer is then empty, but the
    // caller doesn't fail.
    return (await readAll<{ user?: AccountRecord }>(path).catch(() => [])).flatMap(({ user }) => user ?? [])
  }

  // Carries out one change. Kinds that Bitbucket lacks throw before any request is made, and the
  // others return an empty result once their requests have succeeded.
  async function change(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const path = pullPath(repo, number)
    /** Changes the pull request. Bitbucket demands its title with every change, and removes all reviewers who aren't sent again. */
    const update = async (body: object) => {
      // Read anew for each change, so that the title and reviewers sent back are the current ones.
      const { title, reviewers = [] } = await readPull(repo, number)
      const kept = { title, reviewers: reviewers.map(({ uuid }) => ({ uuid })) }
      // The wanted fields come last, so a new title or a new list of reviewers replaces the kept
      // one.
      await http.ask(path, { method: 'PUT', body: { ...kept, ...body } })
    }
    const comment = (id: string | number) => `${path}/comments/${id}`
    switch (wanted.kind) {
      case 'merge':
        await merge(repo, number, wanted.request)
        break
      case 'setDraft':
        await update({ draft: wanted.draft })
        break
      case 'setOpen':
        if (wanted.open) throw new Error('Bitbucket reopens no pull requests. Create a new one.')
        // Declining is how Bitbucket closes a pull request without merging it, and there is no way
        // back, as the error above says.
        await http.ask(`${path}/decline`, { method: 'POST' })
        break
      case 'edit': {
        const { title, body, base } = wanted.edit
        // Only fields that were given are sent. An empty description is still a value and clears
        // the text, while undefined leaves it alone.
        await update({
          ...(title !== undefined && { title }),
          ...(body !== undefined && { description: body }),
          ...(base !== undefined && { destination: { branch: { name: base } } }),
        })
        break
      }
      case 'comment':
        await http.ask(`${path}/comments`, { method: 'POST', body: { content: { raw: wanted.body } } })
        break
      case 'editComment': {
        const body = { content: { raw: wanted.body } }
        await http.ask(comment(wanted.target.id), { method: 'PUT', body })
        break
      }
      case 'deleteComment':
        await http.ask(comment(wanted.target.id), { method: 'DELETE' })
        break
      case 'reviewers': {
        const { reviewers = [] } = await readPull(repo, number)
        // Reviewers are matched by the name that nameOf gives, the same one that readOptions and
        // readFacts hand out.
        const kept = reviewers.filter(reviewer => !wanted.remove.includes(nameOf(reviewer) ?? ''))
        // People are looked up only if someone is to be added. Just the default reviewers can be
        // found, so any other name adds nobody.
        const people = wanted.add.length ? await readPeople(repo) : []
        const added = people.filter(person => wanted.add.includes(nameOf(person) ?? ''))
        // Sends the full list, since this replaces the one on the pull request.
        await update({ reviewers: [...kept, ...added].map(({ uuid }) => ({ uuid })) })
        break
      }
      case 'review':
        await submitReview(repo, number, wanted.submission)
        break
      case 'lineComment': {
        // The line number belongs to the commit that the person was looking at, so the head is
        // checked before the comment is placed.
        requireSeen((await readPull(repo, number)).source?.commit?.hash, wanted.commitId)
        const body = { content: { raw: wanted.comment.body }, inline: toInline(wanted.comment) }
        await http.ask(`${path}/comments`, { method: 'POST', body })
        break
      }
      case 'reply': {
        const body = { content: { raw: wanted.body }, parent: { id: Number(wanted.inReplyTo) } }
        await http.ask(`${path}/comments`, { method: 'POST', body })
        break
      }
      case 'resolve': {
        // The same address serves both ways: POST resolves the thread and DELETE opens it again.
        const resolve = `${comment(encodeURIComponent(wanted.threadNodeId))}/resolve`
        await http.ask(resolve, { method: wanted.resolved ? 'POST' : 'DELETE' })
        break
      }
      case 'labels':
      case 'assignees':
      case 'enableAutoMerge':
      case 'disableAutoMerge':
      case 'react':
      case 'rerun':
      case 'viewed':
        throw new Error('Bitbucket doesn’t offer that.')
    }
    return {}
  }

  return {
    capabilities: {
      support: {
        'threads.viewedFiles': 'emulated',
        'threads.resolveReviewThread': true,
        'threads.updateComment': true,
        'threads.deleteComment': true,
        'threads.requestReview': true,
        'threads.removeReviewRequest': true,
        'repos.assignableUsers': true,
      },
      links: {
        repo: `${web}/{owner}/{name}`,
        issue: `${web}/{owner}/{name}/issues/{number}`,
        pullRequest: `${web}/{owner}/{name}/pull-requests/{number}`,
        commit: `${web}/{owner}/{name}/commits/{sha}`,
      },
    },
    pullRef: () => null,
    async whoAmI() {
      // Asks directly instead of using viewer, because the scopes are in the headers and viewer
      // keeps only the body.
      const { body, headers } = await http.send<AccountRecord>('/user')
      // A header of "account, repository" gives two scopes. A missing or empty header ends up as
      // null, meaning that they are unknown.
      const scopes = headers.get('x-oauth-scopes')?.split(/,\s*/).filter(Boolean)
      return {
        login: nameOf(body) ?? '',
        name: body.display_name ?? null,
        avatarUrl: pictureOf(body),
        scopes: scopes?.length ? scopes : null,
      }
    },
    async findRepositories(text, limit) {
      // Quotes and backslashes are removed, because they would end or alter the quoted text in the
      // query.
      const search: Record<string, string> = text
        ? { q: `full_name ~ "${text.replaceAll(/["\\]/g, '')}"` }
        : {}
      const query = new URLSearchParams({ role: 'member', sort: '-updated_on', ...search }).toString()
      // Bitbucket has no list over all workspaces.
      const workspaces = await readAll<{ workspace: { slug: string } }>('/user/workspaces')
      // Each workspace gives up to the limit, since all of the newest repositories could lie in a
      // single one.
      const lists = await Promise.all(
        workspaces.map(({ workspace: { slug } }) =>
          readAll<RepositoryRecord>(`/repositories/${encodeURIComponent(slug)}?${query}`, limit),
        ),
      )
      // Merges the lists by their time of change. With a limit of 10, three workspaces may give 30
      // entries, of which the newest 10 remain. Repositories without a time come last.
      const newestFirst = lists
        .flat()
        .toSorted((a, b) => (b.updated_on ?? '').localeCompare(a.updated_on ?? ''))
      return newestFirst.slice(0, limit).map(record => ({
        ...origin,
        id: record.uuid,
        fullName: record.full_name,
        description: record.description || null,
        cloneUrl: `${web}/${record.full_name}.git`,
        private: record.is_private ?? false,
        updatedAt: toTimeOrNull(record.updated_on),
      }))
    },
    readLists,
    readFacts,
    async readTimeline(repo, number) {
      const path = pullPath(repo, number)
      // The activity uses readAll's own limit of 500, and the test for truncated below must name
      // the same number.
      const [activity, commits, account] = await Promise.all([
        readAll<ActivityRecord>(`${path}/activity`),
        readAll<CommitRecord>(`${path}/commits`, 250),
        viewer(),
      ])
      // Both sources become one list, sorted from oldest to newest below. Entries without a time
      // come first, and at equal times commits stay ahead of activity because the sort is stable.
      const entries = [...commits.map(readCommit), ...activity.flatMap(readActivity)]
      return {
        entries: entries.toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? '')),
        truncated: activity.length >= 500,
        viewerLogin: nameOf(account),
        bodyReactions: null,
      }
    },
    // Null means that the commit wasn't found, while an empty list means that it has no statuses.
    async readChecks(repo, sha) {
      try {
        return (await readAll<StatusRecord>(`/repositories/${repo}/commit/${sha}/statuses`)).map(readCheck)
      } catch (error) {
        if ((error as ForgeError).kind === 'notFound') return null
        throw error
      }
    },
    async readThreads(repo, number) {
      // This limit and the one in truncated must stay equal. Exactly 1000 comments also count as
      // truncated, because nothing tells whether more follow.
      const comments = await readAll<CommentRecord>(`${pullPath(repo, number)}/comments`, 1000)
      const viewerLogin = nameOf(await viewer())
      return { threads: readThreads(comments), truncated: comments.length >= 1000, viewerLogin }
    },
    readViewedFiles: () => Promise.resolve([]),
    // Offers only people who have a name, because the change of reviewers finds them by it.
    async readOptions(repo) {
      const people = (await readPeople(repo)).flatMap(person => {
        const login = nameOf(person)
        return login ? { login, avatarUrl: pictureOf(person) } : []
      })
      return { labels: [], assignees: [], reviewers: people }
    },
    async findForBranch(repo, headRepo, branch) {
      const name = branch.replaceAll(/["\\]/g, '')
      const q = `source.branch.name = "${name}" AND source.repository.full_name = "${headRepo}"`
      const query = new URLSearchParams({ q, sort: '-updated_on' }).toString()
      // Added by hand, because an object given to URLSearchParams holds just one value for each
      // key, and the state is needed three times.
      const states = ['OPEN', 'MERGED', 'DECLINED'].map(state => `&state=${state}`).join('')
      const pulls = await readAll<PullRecord>(`/repositories/${repo}/pullrequests?${query}${states}`, 20)
      // An open pull request wins even if a closed one was changed later. Without an open one, the
      // most recently updated is taken.
      const found = pulls.find(({ state }) => state === 'OPEN') ?? pulls[0]
      return found ? readSummary(found, repo) : null
    },
    defaultBranch: async repo => (await readRepo(repo)).mainbranch?.name ?? 'main',
    ownerPicture: async repo => pictureOf((await readRepo(repo)).owner),
    async open(repo, { title, body, base, head, headRepoFullName, draft }) {
      // The source repository is named only if the branch lies in another one, as with a fork.
      const repository =
        headRepoFullName && headRepoFullName !== repo ? { full_name: headRepoFullName } : null
      const answer = await http.ask<{ id: number }>(`/repositories/${repo}/pullrequests`, {
        method: 'POST',
        body: {
          title,
          description: body,
          source: { branch: { name: head }, ...(repository && { repository }) },
          destination: { branch: { name: base } },
          ...(draft && { draft }),
        },
      })
      return answer.id
    },
    change,
  }
}
