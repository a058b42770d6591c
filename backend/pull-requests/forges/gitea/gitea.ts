import type { ForgeRef } from '@shared/forge-refs.ts'
import { summarizeChecksStatus } from '@shared/pull-requests/checks.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { MergeMethod, PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import type {
  ChangeResult,
  Forge,
  Lists,
  PlacedComment,
  PullRequestChange,
  PullRequestFacts,
  WantedLists,
} from '../forge.ts'
import { comesFrom, requireSeen, toTime, toTimeOrNull } from '../forge.ts'
import { ForgeError, ForgeHttp, webAddress, webBase } from '../http.ts'
import {
  readAwaited,
  readChecks,
  readCommit,
  readDecision,
  readSummary,
  readThreads,
  readTimelineItem,
  withoutDraft,
} from './read-records.ts'
import type {
  CommitRecord,
  LabelRecord,
  PullRecord,
  RepositoryRecord,
  ReviewCommentRecord,
  ReviewRecord,
  StatusRecord,
  TimelineRecord,
  UserRecord,
} from './records.ts'

/** Number of records in an answer. Servers allow no more by default. */
const PAGE = 50
/** State of a review that only its author can see yet. */
const DRAFT = 'PENDING'
const VERDICTS: Record<ReviewVerdict, string> = {
  comment: 'COMMENT',
  approve: 'APPROVED',
  requestChanges: 'REQUEST_CHANGES',
}

const toReviewComment = ({ path, side, line, body }: PlacedComment) => ({
  path,
  body,
  ...(side === 'LEFT' ? { old_position: line } : { new_position: line }),
})

/** Adapter for Gitea and Forgejo, which have the same API. */
export function createGitea(origin: ForgeRef, token: string): Forge {
  const web = webBase(origin)
  const http = new ForgeHttp({ origin, base: `${web}/api/v1`, headers: { Authorization: `token ${token}` } })
  const readRepo = (repo: string) => http.ask<RepositoryRecord>(`/repos/${repo}`)
  async function readPull(repo: string, number: number): Promise<PullRecord> {
    const path = `/repos/${repo}/pulls/${number}`
    const pull = await http.ask<PullRecord>(path)
    if (!pull.merged) return pull
    // After a merge, `head` names the branch's newest commit, which may be later work. That would count as merged, too.
    const [last] = await http.ask<CommitRecord[]>(`${path}/commits?limit=1`)
    return { ...pull, head: { ...pull.head, sha: last?.sha ?? pull.merge_base } }
  }
  const readReviews = (repo: string, number: number) =>
    http.askPages<ReviewRecord>(`/repos/${repo}/pulls/${number}/reviews?limit=${PAGE}`, 500)
  const readStatuses = async (repo: string, sha: string) =>
    readChecks(await http.askPages<StatusRecord>(`/repos/${repo}/commits/${sha}/statuses?limit=${PAGE}`, 300))

  let me: Promise<UserRecord> | undefined
  function viewer(): Promise<UserRecord> {
    me ??= http.ask<UserRecord>('/user')
    me.catch(() => (me = undefined))
    return me
  }

  async function readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]> {
    const { login } = await viewer()
    const isMe = (people: readonly UserRecord[] | null | undefined) =>
      (people ?? []).some(person => person.login === login)
    // The list `requested_reviewers` also has people who have reviewed already. Only the search tells who still has to review, so
    // that filter is missing here.
    const fits: Record<Exclude<PullRequestFilter, 'reviewRequested'>, (pull: PullRecord) => boolean> = {
      assigned: pull => isMe(pull.assignees),
      yours: pull => pull.user?.login === login,
      allOpen: () => true,
    }
    // These searches find the person's pull requests in all repositories, so each is made only once.
    const searches: Record<Exclude<PullRequestFilter, 'allOpen'>, string> = {
      reviewRequested: 'review_requested',
      assigned: 'assigned',
      yours: 'created',
    }
    const shared = new Map<string, Promise<PullRecord[]>>()
    const search = (filter: keyof typeof searches) => {
      const path = `/repos/issues/search?type=pulls&state=open&${searches[filter]}=true&limit=${PAGE}`
      const found = shared.get(filter) ?? http.askPages<PullRecord>(path, most)
      shared.set(filter, found)
      return found
    }
    const readOne = async ({ repoFullName, filters }: WantedLists): Promise<Lists> => {
      const lists: Lists = {}
      const toList = (pulls: PullRecord[]): PullRequestSummary[] =>
        pulls.map(pull => readSummary(pull, repoFullName))
      const path = `/repos/${repoFullName}/pulls?state=open&sort=recentupdate&limit=${PAGE}`
      const all = filters.includes('allOpen') ? await http.askPages<PullRecord>(path, most) : null
      for (const filter of filters) {
        if (all && filter !== 'reviewRequested' && (filter === 'allOpen' || all.length < most))
          lists[filter] = toList(all.filter(fits[filter]))
        else if (filter !== 'allOpen') {
          // The repository may have been renamed since the remote was added.
          const { full_name: present } = await readRepo(repoFullName).catch(() => ({
            full_name: repoFullName,
          }))
          const isHere = ({ repository }: PullRecord) =>
            repository?.full_name?.toLowerCase() === present.toLowerCase()
          const found = (await search(filter)).filter(isHere)
          // Uses the records of the repository's list where possible, because those of a search have fewer fields.
          lists[filter] = toList(found.map(one => all?.find(({ number }) => number === one.number) ?? one))
        }
      }
      return lists
    }
    return await Promise.all(wanted.map(readOne))
  }

  function readMethods(repo: RepositoryRecord): MergeMethod[] {
    const allowed = (
      [
        ['merge', repo.allow_merge_commits],
        ['squash', repo.allow_squash_merge],
        ['rebase', repo.allow_rebase],
      ] as const
    ).flatMap(([method, isAllowed]) => (isAllowed === false ? [] : method))
    const usual = repo.default_merge_style
    return allowed.toSorted((a, b) => Number(b === usual) - Number(a === usual))
  }

  async function readFacts(repoName: string, number: number): Promise<PullRequestFacts> {
    const [record, repo, reviews] = await Promise.all([
      readPull(repoName, number),
      readRepo(repoName),
      readReviews(repoName, number),
    ])
    const { head, base } = record
    const headSha = head?.sha ?? ''
    // Checks may fail to load, because the rest is still useful without them.
    const checks = await readStatuses(repoName, headSha).catch(() => [])
    const requested = readAwaited(record, reviews)
    const summary = readSummary(record, repoName)
    const isOpen = summary.state === 'open'
    const headRepo = head?.repo
    const isMine = record.user?.login === (await viewer()).login
    const mayPush = repo.permissions?.push ?? false
    const mayPushHead = headRepo?.permissions?.push ?? (headRepo?.full_name === repo.full_name && mayPush)
    return {
      detail: {
        summary: {
          ...summary,
          checks: summarizeChecksStatus(checks),
          reviewDecision: readDecision(reviews, requested.length > 0),
        },
        headSha,
        headRef: head?.ref ?? '',
        baseRef: base?.ref ?? '',
        isCrossRepository: headRepo?.full_name !== repo.full_name,
        headRepoFullName: headRepo?.full_name ?? null,
        body: record.body ?? '',
        commits: 0,
        additions: record.additions ?? 0,
        deletions: record.deletions ?? 0,
        changedFiles: record.changed_files ?? 0,
        mergeable: isOpen && !summary.draft ? (record.mergeable ?? null) : null,
        // Gitea also reports "not mergeable" while it still checks for conflicts.
        mergeableState: summary.draft
          ? 'draft'
          : !isOpen
            ? 'unknown'
            : record.mergeable
              ? 'clean'
              : 'unmergeable',
        requestedReviewers: requested,
        assignees: (record.assignees ?? []).map(({ login }) => login),
        milestone: record.milestone ? { title: record.milestone.title, htmlUrl: null } : null,
        linkedIssues: [],
        autoMerge: null,
        createdAt: toTime(record.created_at ?? 0),
        closedAt: toTimeOrNull(record.closed_at),
        mergedAt: toTimeOrNull(record.merged_at),
        mergedBy: record.merged_by?.login ?? null,
      },
      rights: {
        merge: mayPush,
        pushHead: mayPushHead || (mayPush && (record.allow_maintainer_edit ?? false)),
        update: mayPush || isMine,
        label: mayPush,
        mergeMethods: readMethods(repo),
        deleteBranchOnMerge: repo.default_delete_branch_after_merge ?? false,
        deleteHeadBranch: mayPushHead && head?.ref !== headRepo?.default_branch,
        enableAutoMerge: false,
        disableAutoMerge: false,
        mergeQueue: false,
        queued: false,
        draft: true,
      },
      baseSha: record.merge_base ?? base?.sha ?? null,
      headCloneUrl: headRepo?.clone_url ?? null,
    }
  }

  async function readTimeline(repo: string, number: number) {
    const [records, reviews, commits, { login }] = await Promise.all([
      http.askPages<TimelineRecord>(`/repos/${repo}/issues/${number}/timeline?limit=${PAGE}`, 1000),
      readReviews(repo, number),
      http.askPages<CommitRecord>(`/repos/${repo}/pulls/${number}/commits?limit=${PAGE}`, 250),
      viewer(),
    ])
    const entries = [
      ...commits.map(readCommit),
      ...records.flatMap(record => readTimelineItem(record, reviews) ?? []),
    ].toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? ''))
    return { entries, truncated: false, viewerLogin: login, bodyReactions: null }
  }

  const readComments = async (repo: string, number: number) => {
    const reviews = (await readReviews(repo, number)).filter(
      ({ comments_count: count, state }) => count !== 0 && state !== DRAFT,
    )
    const path = `/repos/${repo}/pulls/${number}/reviews`
    const lists = reviews.map(async ({ id, commit_id }) =>
      // A comment's own commit is the one that last changed its line. The line's number belongs to the review's commit.
      (await http.ask<ReviewCommentRecord[]>(`${path}/${id}/comments`)).map(one => ({ ...one, commit_id })),
    )
    return (await Promise.all(lists)).flat()
  }

  /** Posts a review. Gitea would publish with it what the person has begun to write in a review on its own page. */
  async function post(repo: string, number: number, review: object): Promise<void> {
    const [reviews, { login }] = await Promise.all([readReviews(repo, number), viewer()])
    if (reviews.some(({ state, user }) => state === DRAFT && user?.login === login))
      throw new ForgeError(
        'failed',
        `You have begun a review on ${http.name}'s own page, and it would be published with this. Finish or delete it there first.`,
      )
    await http.ask(`/repos/${repo}/pulls/${number}/reviews`, { method: 'POST', body: review })
  }
  async function submitReview(
    repo: string,
    number: number,
    event: ReviewVerdict,
    body: string | null,
    comments: readonly PlacedComment[],
    commitId: string,
  ): Promise<void> {
    if (event === 'requestChanges' && !body && !comments.length)
      throw new Error('This forge wants to know what to change. Write a summary or a comment first.')
    // Gitea and Forgejo place comments by the lines of the last commit, whatever `commit_id` says.
    if (comments.length) requireSeen((await readPull(repo, number)).head?.sha, commitId)
    await post(repo, number, {
      event: VERDICTS[event],
      body: body ?? '',
      commit_id: commitId,
      comments: comments.map(toReviewComment),
    })
  }

  async function change(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const pull = `/repos/${repo}/pulls/${number}`
    const issue = `/repos/${repo}/issues/${number}`
    const update = (body: object) => http.ask(pull, { method: 'PATCH', body })
    switch (wanted.kind) {
      case 'merge': {
        const { method, commitTitle, commitMessage, headSha, deleteBranch } = wanted.request
        await http.ask(`${pull}/merge`, {
          method: 'POST',
          body: {
            Do: method,
            head_commit_id: headSha,
            delete_branch_after_merge: deleteBranch,
            ...(method !== 'rebase' && { MergeTitleField: commitTitle, MergeMessageField: commitMessage }),
          },
        })
        break
      }
      case 'setDraft': {
        const title = withoutDraft((await readPull(repo, number)).title)
        await update({ title: wanted.draft ? `WIP: ${title}` : title })
        break
      }
      case 'setOpen':
        await update({ state: wanted.open ? 'open' : 'closed' })
        break
      case 'edit':
        await update(wanted.edit)
        break
      case 'comment':
        await http.ask(`${issue}/comments`, { method: 'POST', body: { body: wanted.body } })
        break
      case 'editComment': {
        const path = `/repos/${repo}/issues/comments/${wanted.target.id}`
        await http.ask(path, { method: 'PATCH', body: { body: wanted.body } })
        break
      }
      case 'deleteComment':
        await http.ask(`/repos/${repo}/issues/comments/${wanted.target.id}`, { method: 'DELETE' })
        break
      case 'labels': {
        const labels = await http.askPages<LabelRecord>(`/repos/${repo}/labels?limit=${PAGE}`, 500)
        const idOf = (name: string) => labels.find(label => label.name === name)?.id
        const added = wanted.add.flatMap(name => idOf(name) ?? [])
        if (added.length) await http.ask(`${issue}/labels`, { method: 'POST', body: { labels: added } })
        for (const id of wanted.remove.flatMap(name => idOf(name) ?? []))
          await http.ask(`${issue}/labels/${id}`, { method: 'DELETE' })
        break
      }
      case 'assignees': {
        // The API can only replace all assignees at once, so the present ones are read first.
        const known = ((await readPull(repo, number)).assignees ?? []).map(({ login }) => login)
        const assignees = [...known.filter(login => !wanted.remove.includes(login)), ...wanted.add]
        await update({ assignees: [...new Set(assignees)] })
        break
      }
      case 'reviewers': {
        const path = `${pull}/requested_reviewers`
        if (wanted.add.length) await http.ask(path, { method: 'POST', body: { reviewers: wanted.add } })
        if (wanted.remove.length)
          await http.ask(path, { method: 'DELETE', body: { reviewers: wanted.remove } })
        break
      }
      case 'review': {
        const { event, body, comments, commitId } = wanted.submission
        await submitReview(repo, number, event, body, comments, commitId)
        break
      }
      case 'lineComment':
        await submitReview(repo, number, 'comment', null, [wanted.comment], wanted.commitId)
        break
      case 'reply': {
        // The API has no replies. A comment at the same line is shown in the same thread.
        const comments = await readComments(repo, number)
        const first = comments.find(({ id }) => String(id) === String(wanted.inReplyTo))
        if (!first) throw new ForgeError('notFound', 'This thread is gone. Refresh to see what is left.')
        const place = first.position
          ? { new_position: first.position }
          : { old_position: first.original_position }
        const comment = { path: first.path, body: wanted.body, ...place }
        await post(repo, number, {
          event: 'COMMENT',
          body: '',
          commit_id: first.commit_id,
          comments: [comment],
        })
        break
      }
      case 'enableAutoMerge':
      case 'disableAutoMerge':
      case 'react':
      case 'rerun':
      case 'resolve':
      case 'viewed':
        throw new Error('This forge offers that only on its web page.')
    }
    return {}
  }

  return {
    capabilities: {
      support: {
        'threads.viewedFiles': 'emulated',
        'threads.closingIssues': 'emulated',
        'threads.updateComment': true,
        'threads.deleteComment': true,
        'threads.setLabels': true,
        'threads.setAssignees': true,
        'threads.requestReview': true,
        'threads.removeReviewRequest': true,
        'attachments.fetch': true,
        'repos.labels': true,
        'repos.assignableUsers': true,
      },
      links: {
        repo: `${web}/{owner}/{name}`,
        issue: `${web}/{owner}/{name}/issues/{number}`,
        pullRequest: `${web}/{owner}/{name}/pulls/{number}`,
        commit: `${web}/{owner}/{name}/commit/{sha}`,
      },
    },
    pullRef: number => `refs/pull/${number}/head`,
    async whoAmI() {
      const user = await http.ask<UserRecord>('/user')
      const name = user.full_name || null
      return { login: user.login, name, avatarUrl: webAddress(user.avatar_url), scopes: null }
    },
    async findRepositories(text, limit) {
      const { id } = await viewer()
      const own: Record<string, string> = text ? { q: text } : { uid: String(id ?? 0) }
      const order = { sort: 'updated', order: 'desc', limit: String(Math.min(limit, PAGE)) }
      const path = `/repos/search?${new URLSearchParams({ ...own, ...order }).toString()}`
      const { data = [] } = await http.ask<{ data?: RepositoryRecord[] }>(path)
      return data.map(repo => ({
        ...origin,
        id: String(repo.id),
        fullName: repo.full_name,
        description: repo.description || null,
        cloneUrl: repo.clone_url ?? `${web}/${repo.full_name}.git`,
        private: repo.private ?? false,
        updatedAt: toTimeOrNull(repo.updated_at),
      }))
    },
    readLists,
    readFacts,
    readTimeline,
    async readChecks(repo, sha) {
      try {
        return await readStatuses(repo, sha)
      } catch (error) {
        if ((error as ForgeError).kind === 'notFound') return null
        throw error
      }
    },
    async readThreads(repo, number) {
      const [comments, { login }] = await Promise.all([readComments(repo, number), viewer()])
      return { threads: readThreads(comments), truncated: false, viewerLogin: login }
    },
    readViewedFiles: () => Promise.resolve([]),
    async readOptions(repo) {
      const toPeople = (people: UserRecord[]) =>
        people.map(({ login, avatar_url: avatar }) => ({ login, avatarUrl: webAddress(avatar) }))
      const [labels, assignees, reviewers] = await Promise.all([
        http.askPages<LabelRecord>(`/repos/${repo}/labels?limit=${PAGE}`, 500),
        http.ask<UserRecord[]>(`/repos/${repo}/assignees`),
        http.ask<UserRecord[]>(`/repos/${repo}/reviewers`),
      ])
      return {
        labels: labels.map(({ name, color = '' }) => ({ name, color: color.replace('#', '') })),
        assignees: toPeople(assignees),
        reviewers: toPeople(reviewers),
      }
    },
    async findForBranch(repo, headRepo, branch) {
      // The API can't search by branch, so the latest hundred pull requests are read. They most likely include the wanted one.
      const path = `/repos/${repo}/pulls?state=all&sort=recentupdate&limit=${PAGE}`
      const pulls = (await http.askPages<PullRecord>(path, 2 * PAGE)).filter(
        ({ head, base }) =>
          head?.ref === branch &&
          comesFrom(
            { from: head.repo?.full_name, isFork: head.repo?.full_name !== base?.repo?.full_name },
            headRepo,
            repo,
          ),
      )
      const found = pulls.find(({ state }) => state === 'open') ?? pulls[0]
      return found ? readSummary(found, repo) : null
    },
    defaultBranch: async repo => (await readRepo(repo)).default_branch ?? 'main',
    ownerPicture: async repo => webAddress((await readRepo(repo)).owner?.avatar_url),
    async open(repo, { title, body, base, head, headRepoFullName, draft }) {
      const owner = headRepoFullName && headRepoFullName !== repo ? `${headRepoFullName.split('/')[0]}:` : ''
      const answer = await http.ask<{ number: number }>(`/repos/${repo}/pulls`, {
        method: 'POST',
        body: { title: draft ? `WIP: ${title}` : title, body, base, head: owner + head },
      })
      return answer.number
    },
    change,
  }
}
