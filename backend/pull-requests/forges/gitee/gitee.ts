import { type ForgeRef, forgeTerminology } from '@shared/forge-refs.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { PullRequestMergeRequest } from '@shared/pull-requests/records.ts'
import {
  type ChangeResult,
  type Forge,
  type Lists,
  type PlacedReview,
  type PullRequestChange,
  type PullRequestFacts,
  requireSeen,
  sendInParts,
  toTime,
  toTimeOrNull,
  type WantedLists,
} from '../forge.ts'
import { cloneAddress, ForgeError, ForgeHttp, webAddress, webBase } from '../http.ts'
import { nameFile, readApproval, readComment, readCommit, readSummary } from './read-records.ts'
import type { CommentRecord, CommitRecord, PullRecord, RepositoryRecord, UserRecord } from './records.ts'

const PAGE = 100

/** Adapter for Gitee. Its API lacks some things, which are only possible on its website. */
export function createGitee(origin: ForgeRef, token: string): Forge {
  const web = webBase(origin)
  const http = new ForgeHttp({ origin, base: `${web}/api/v5`, headers: { Authorization: `Bearer ${token}` } })
  const readRepo = (repo: string) => http.ask<RepositoryRecord>(`/repos/${repo}`)
  const pullPath = (repo: string, number: number) => `/repos/${repo}/pulls/${number}`
  const readPull = (repo: string, number: number) => http.ask<PullRecord>(pullPath(repo, number))
  async function readAll<T>(path: string, query: Record<string, string> = {}, most = 500): Promise<T[]> {
    const found: T[] = []
    for (let page = 1; found.length < most; page++) {
      const paged = { ...query, per_page: String(Math.min(most, PAGE)), page: String(page) }
      const records = await http.ask<T[]>(`${path}?${new URLSearchParams(paged).toString()}`)
      found.push(...records)
      if (records.length < Math.min(most, PAGE)) break
    }
    return found.slice(0, most)
  }
  let me: Promise<UserRecord> | undefined
  function viewer(): Promise<UserRecord> {
    me ??= http.ask<UserRecord>('/user')
    me.catch(() => (me = undefined))
    return me
  }

  async function readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]> {
    const { login } = await viewer()
    const fits: Record<PullRequestFilter, (pull: PullRecord) => boolean> = {
      reviewRequested: ({ assignees }) => (assignees ?? []).some(one => one.login === login && !one.accept),
      // Gitee's assignees are reviewers, so the list of assigned pull requests is always empty.
      assigned: () => false,
      yours: ({ user }) => user?.login === login,
      allOpen: () => true,
    }
    const readOne = async ({ repoFullName, filters }: WantedLists): Promise<Lists> => {
      const order = { state: 'open', sort: 'updated', direction: 'desc' }
      const pulls = await readAll<PullRecord>(`/repos/${repoFullName}/pulls`, order, most)
      const toList = (filter: PullRequestFilter) =>
        pulls.filter(fits[filter]).map(pull => readSummary(pull, repoFullName))
      return Object.fromEntries(filters.map(filter => [filter, toList(filter)]))
    }
    return await Promise.all(wanted.map(readOne))
  }

  async function readFacts(repoName: string, number: number): Promise<PullRequestFacts> {
    const [record, repo, { login }] = await Promise.all([
      readPull(repoName, number),
      readRepo(repoName),
      viewer(),
    ])
    const { head, base, milestone } = record
    const summary = readSummary(record, repoName)
    const isOpen = summary.state === 'open'
    const headRepo = head?.repo?.full_name ?? null
    const isFork = summary.isCrossRepository === true
    const mayPush = repo.permission?.push ?? false
    const mayPushHead = head?.repo?.permission?.push ?? (!isFork && mayPush)
    const state = record.mergeable === false ? 'dirty' : 'clean'
    return {
      detail: {
        summary,
        headSha: head?.sha ?? '',
        headRef: head?.ref ?? '',
        baseRef: base?.ref ?? '',
        isCrossRepository: isFork,
        headRepoFullName: headRepo,
        body: record.body ?? '',
        commits: 0,
        additions: 0,
        deletions: 0,
        changedFiles: 0,
        mergeable: isOpen ? (record.mergeable ?? true) : null,
        mergeableState: summary.draft ? 'draft' : isOpen ? state : 'unknown',
        requestedReviewers: (record.assignees ?? []).flatMap(one => (one.accept ? [] : one.login)),
        assignees: [],
        milestone: milestone ? { title: milestone.title, htmlUrl: webAddress(milestone.html_url) } : null,
        linkedIssues: [],
        autoMerge: null,
        createdAt: toTime(record.created_at ?? 0),
        closedAt: toTimeOrNull(record.closed_at),
        mergedAt: toTimeOrNull(record.merged_at),
        mergedBy: null,
      },
      rights: {
        merge: mayPush,
        pushHead: mayPushHead,
        update: mayPush || record.user?.login === login,
        label: mayPush,
        mergeMethods: ['merge', 'squash', 'rebase'],
        deleteBranchOnMerge: record.prune_branch ?? false,
        deleteHeadBranch: mayPushHead && !isFork && head?.ref !== repo.default_branch,
        enableAutoMerge: false,
        disableAutoMerge: false,
        mergeQueue: false,
        queued: false,
        draft: true,
      },
      baseSha: base?.sha ?? null,
      headCloneUrl: null,
    }
  }

  async function merge(repo: string, number: number, request: PullRequestMergeRequest): Promise<void> {
    const { method, commitTitle, commitMessage, headSha, deleteBranch } = request
    requireSeen((await readPull(repo, number)).head?.sha, headSha)
    const body = {
      merge_method: method,
      prune_source_branch: deleteBranch,
      ...(commitTitle && { title: commitTitle }),
      ...(commitMessage && { description: commitMessage }),
    }
    const path = `${pullPath(repo, number)}/merge`
    const answer = await http.ask<{ merged?: boolean; message?: string } | undefined>(path, {
      method: 'PUT',
      body,
    })
    if (answer?.merged === false) throw new ForgeError('failed', answer.message || 'Gitee did not merge it.')
  }
  const readComments = (repo: string, number: number) =>
    readAll<CommentRecord>(`${pullPath(repo, number)}/comments`)
  const say = (repo: string, number: number, body: string) =>
    http.ask<CommentRecord>(`${pullPath(repo, number)}/comments`, { method: 'POST', body: { body } })
  async function submitReview(repo: string, number: number, review: PlacedReview): Promise<void> {
    if (review.event === 'requestChanges')
      throw new Error('Gitee knows no request for changes. Send your words as a comment.')
    const [{ assignees, head }, { login }] = await Promise.all([readPull(repo, number), viewer()])
    if (review.comments.length) requireSeen(head?.sha, review.commitId)
    const isApproved = (assignees ?? []).some(one => one.login === login && one.accept)
    const texts = review.comments.map(({ path, line, body }) => nameFile(path, line, body))
    if (review.body) texts.push(review.body)
    await sendInParts(
      texts,
      async () => {
        for (const text of texts) await say(repo, number, text)
        if (review.event === 'approve' && !isApproved)
          await http.ask(`${pullPath(repo, number)}/review`, { method: 'POST', body: { force: false } })
      },
      async () =>
        (await readComments(repo, number)).filter(
          ({ body = '', user }) => user?.login === login && texts.includes(body),
        ),
      ({ id }) => http.ask(`/repos/${repo}/pulls/comments/${id}`, { method: 'DELETE' }),
    )
  }

  async function change(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const path = pullPath(repo, number)
    const update = (body: object) => http.ask(path, { method: 'PATCH', body })
    switch (wanted.kind) {
      case 'merge':
        await merge(repo, number, wanted.request)
        break
      case 'setDraft':
        await update({ draft: wanted.draft })
        break
      case 'setOpen':
        await update({ state: wanted.open ? 'open' : 'closed' })
        break
      case 'edit': {
        const { title, body, base } = wanted.edit
        if (base !== undefined) throw new Error('Gitee keeps the base of a pull request. Create a new one.')
        await update({ ...(title !== undefined && { title }), ...(body !== undefined && { body }) })
        break
      }
      case 'comment':
        await say(repo, number, wanted.body)
        break
      case 'editComment': {
        const comment = `/repos/${repo}/pulls/comments/${wanted.target.id}`
        const { path: file } = await http.ask<CommentRecord>(comment)
        // Removes the file's name, which `nameFile` has put before the text. Gitee's own text has no such line.
        const shown = file ? nameFile(file, null, '') : ''
        const body = wanted.body.startsWith(shown) ? wanted.body.slice(shown.length) : wanted.body
        await http.ask(comment, { method: 'PATCH', body: { body } })
        break
      }
      case 'deleteComment':
        await http.ask(`/repos/${repo}/pulls/comments/${wanted.target.id}`, { method: 'DELETE' })
        break
      case 'labels':
        if (wanted.add.length) await http.ask(`${path}/labels`, { method: 'POST', body: wanted.add })
        for (const name of wanted.remove)
          await http.ask(`${path}/labels/${encodeURIComponent(name)}`, { method: 'DELETE' })
        break
      case 'reviewers': {
        const [added, removed] = [wanted.add.join(','), wanted.remove.join(',')]
        if (added) await http.ask(`${path}/assignees`, { method: 'POST', body: { assignees: added } })
        if (removed)
          await http.ask(`${path}/assignees?assignees=${encodeURIComponent(removed)}`, { method: 'DELETE' })
        break
      }
      case 'review':
        await submitReview(repo, number, wanted.submission)
        break
      case 'lineComment': {
        const { path: file, line, body } = wanted.comment
        requireSeen((await readPull(repo, number)).head?.sha, wanted.commitId)
        await say(repo, number, nameFile(file, line, body))
        break
      }
      case 'assignees':
      case 'enableAutoMerge':
      case 'disableAutoMerge':
      case 'react':
      case 'reply':
      case 'rerun':
      case 'resolve':
      case 'viewed':
        throw new Error('Gitee offers that only on its web page.')
    }
    return {}
  }

  return {
    capabilities: {
      support: {
        'threads.viewedFiles': 'emulated',
        'threads.updateComment': true,
        'threads.deleteComment': true,
        'threads.setLabels': true,
        'threads.requestReview': true,
        'threads.removeReviewRequest': true,
        'repos.labels': true,
        'repos.assignableUsers': true,
      },
      terminology: forgeTerminology(origin),
      links: {
        repo: `${web}/{owner}/{name}`,
        issue: `${web}/{owner}/{name}/issues/{number}`,
        pullRequest: `${web}/{owner}/{name}/pulls/{number}`,
        commit: `${web}/{owner}/{name}/commit/{sha}`,
      },
    },
    pullRef: number => `refs/pull/${number}/head`,
    async whoAmI() {
      const { login, name, avatar_url: avatar } = await http.ask<UserRecord>('/user')
      return { login, name: name || null, avatarUrl: webAddress(avatar), scopes: null }
    },
    async findRepositories(text, limit) {
      const query = { sort: 'pushed', direction: 'desc', ...(text && { q: text }) }
      return (await readAll<RepositoryRecord>('/user/repos', query, limit)).map(repo => ({
        ...origin,
        id: String(repo.id),
        fullName: repo.full_name,
        description: repo.description || null,
        cloneUrl: cloneAddress(origin, repo.full_name),
        private: repo.private ?? false,
        updatedAt: toTimeOrNull(repo.pushed_at),
      }))
    },
    readLists,
    readFacts,
    async readTimeline(repo, number) {
      const [{ assignees }, comments, commits, { login }] = await Promise.all([
        readPull(repo, number),
        readComments(repo, number),
        http.ask<CommitRecord[]>(`${pullPath(repo, number)}/commits`),
        viewer(),
      ])
      const entries = [...commits.map(readCommit), ...comments.map(readComment)]
      return {
        entries: [
          ...entries.toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? '')),
          ...(assignees ?? []).flatMap(readApproval),
        ],
        truncated: comments.length >= 500,
        viewerLogin: login,
        bodyReactions: null,
      }
    },
    readChecks: () => Promise.resolve([]),
    // There are no threads: comments on lines are shown in the conversation, with their file's name.
    readThreads: async () => ({ threads: [], truncated: false, viewerLogin: (await viewer()).login }),
    readViewedFiles: () => Promise.resolve([]),
    async readOptions(repo) {
      type Label = { name: string; color?: string }
      const [labels, people] = await Promise.all([
        http.ask<Label[]>(`/repos/${repo}/labels`),
        readAll<UserRecord>(`/repos/${repo}/collaborators`),
      ])
      return {
        labels: labels.map(({ name, color = '' }) => ({ name, color: color.replace('#', '') })),
        assignees: [],
        reviewers: people.map(({ login, avatar_url: avatar }) => ({ login, avatarUrl: webAddress(avatar) })),
      }
    },
    async findForBranch(repo, headRepo, branch) {
      const query = { state: 'all', sort: 'updated', direction: 'desc', head: branch }
      const own = (await readAll<PullRecord>(`/repos/${repo}/pulls`, query, 20)).filter(
        ({ head }) =>
          head?.ref === branch &&
          (!head.repo || head.repo.full_name.toLowerCase() === headRepo.toLowerCase()),
      )
      const found = own.find(({ state }) => state === 'open') ?? own[0]
      return found ? readSummary(found, repo) : null
    },
    defaultBranch: async repo => (await readRepo(repo)).default_branch ?? 'master',
    ownerPicture: async repo => webAddress((await readRepo(repo)).owner?.avatar_url),
    async open(repo, { title, body, base, head, headRepoFullName, draft }) {
      const owner = headRepoFullName && headRepoFullName !== repo ? `${headRepoFullName.split('/')[0]}:` : ''
      const wanted = { title, body, base, head: owner + head, draft }
      return (await http.ask<PullRecord>(`/repos/${repo}/pulls`, { method: 'POST', body: wanted })).number
    },
    change,
  }
}
