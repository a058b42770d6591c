import { type ForgeRef, forgeTerminology } from '@shared/forge-refs.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { PullRequestMergeRequest, PullRequestSummary } from '@shared/pull-requests/records.ts'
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
  toTimeOrNull,
  type WantedLists,
} from '../forge.ts'
import { cloneAddress, ForgeError, ForgeHttp, repositoryPage, webBase } from '../http.ts'
import {
  branchOf,
  combineFacts,
  NOBODY,
  nameOf,
  readCommentId,
  readCommit,
  readConversation,
  readPolicyChecks,
  readStatusChecks,
  readStrategies,
  readSummary,
  readThreads,
} from './read-records.ts'
import type {
  ChangeRecord,
  CommentRecord,
  CommitRecord,
  ConnectionRecord,
  IterationRecord,
  ListRecord,
  PersonRecord,
  PolicyRecord,
  PullRecord,
  RepositoryRecord,
  StatusRecord,
  ThreadRecord,
} from './records.ts'

const PAGE = 100
const MOST_CHANGES = 2000
const FRESH_MS = 5 * 60_000
/** How often the state of a merge is read. Azure DevOps answers before the merge is done. */
const MERGE_LOOKS = 30
const MERGE_LOOK_MS = 1000
/** User id that Azure DevOps reports when the login isn't valid. */
const ANONYMOUS = 'aaaaaaaa-aaaa-aaaa-aaaa-aaaaaaaaaaaa'
const VOTES = { approve: 10, requestChanges: -5 }

interface Viewer {
  id: string
  login: string
  name: string | null
}
/** Returns the organization's name. People may type its address instead. */
const toOrganization = (typed: string) =>
  typed
    .trim()
    .replace(/^https?:\/\/[^/]+\/*/, '')
    .replace(/\/.*$/, '')

function toPlace({ path, side, line, startLine }: PlacedComment) {
  const [start, end] = [
    { line: Math.min(startLine ?? line, line), offset: 1 },
    { line, offset: 1 },
  ]
  const filePath = `/${path}`
  return side === 'LEFT'
    ? { filePath, leftFileStart: start, leftFileEnd: end }
    : { filePath, rightFileStart: start, rightFileEnd: end }
}

/** Adapter for Azure DevOps. There, repositories belong to projects, and projects to an organization. */
export function createAzureDevOps(origin: ForgeRef, token: string, organization = ''): Forge {
  const web = webBase(origin)
  const http = new ForgeHttp({
    origin,
    base: web,
    headers: {
      Authorization: `Basic ${Buffer.from(`:${token}`).toString('base64')}`,
      // Without this header, a refused token is answered with a sign-in page instead of an error.
      'X-TFS-FedAuthRedirect': 'Suppress',
    },
  })
  /** Sends a request with the API version, which Azure DevOps always demands. */
  function ask<T>(
    path: string,
    query: Record<string, string | number> = {},
    request: { method?: string; body?: unknown } = {},
  ): Promise<T> {
    const values = Object.entries({ 'api-version': '7.1', ...query }).map(([key, value]) => [
      key,
      String(value),
    ])
    return http.ask<T>(`${path}?${new URLSearchParams(values).toString()}`, request)
  }
  const send = <T>(method: string, path: string, body?: unknown) => ask<T>(path, {}, { method, body })
  const askList = async <T>(path: string, query?: Record<string, string | number>): Promise<T[]> =>
    (await ask<ListRecord<T>>(path, query)).value ?? []
  async function askPages<T>(
    path: string,
    query: Record<string, string | number>,
    most: number,
  ): Promise<T[]> {
    const found: T[] = []
    while (found.length < most) {
      const page = await askList<T>(path, { ...query, $top: PAGE, $skip: found.length })
      found.push(...page)
      if (page.length < PAGE) break
    }
    return found.slice(0, most)
  }

  const partsOf = (repo: string) => {
    const [org = '', project = '', name = ''] = repo.split('/').map(encodeURIComponent)
    return {
      org: `/${org}`,
      project: `/${org}/${project}`,
      repo: `/${org}/${project}/_apis/git/repositories/${name}`,
    }
  }
  const pullPath = (repo: string, number: number) => `${partsOf(repo).repo}/pullRequests/${number}`
  const pullPage = (repo: string, number: number) => `${repositoryPage(origin, repo)}/pullrequest/${number}`
  const toSummary = (repo: string) => (record: PullRecord) =>
    readSummary(record, repo, pullPage(repo, record.pullRequestId))
  const readPull = (repo: string, number: number) => ask<PullRecord>(pullPath(repo, number))

  const kept = new Map<string, { readAt: number; value: Promise<unknown> }>()
  /** Caches an answer that hardly ever changes. */
  function once<T>(key: string, read: () => Promise<T>): Promise<T> {
    const known = kept.get(key)
    if (known && Date.now() - known.readAt < FRESH_MS) return known.value as Promise<T>
    const value = read()
    kept.set(key, { readAt: Date.now(), value })
    value.catch(() => kept.delete(key))
    return value
  }
  const readRepo = (repo: string) => once(`repo ${repo}`, () => ask<RepositoryRecord>(partsOf(repo).repo))
  /** Returns the signed-in person's record in an organization. They have a different id in each. */
  const viewer = (org: string): Promise<Viewer> =>
    once(`viewer ${org}`, async () => {
      const { authenticatedUser: user } = await ask<ConnectionRecord>(`${org}/_apis/connectionData`, {
        'api-version': '7.1-preview.1',
      })
      if (!user?.id || user.id === ANONYMOUS)
        throw new ForgeError('unauthorized', 'Azure DevOps doesn’t accept this token in that organization.')
      const name = user.customDisplayName ?? user.providerDisplayName ?? null
      return { id: user.id, login: user.properties?.Account?.$value ?? name ?? '', name }
    })
  const readMe = (repo: string) => viewer(partsOf(repo).org)

  async function readPolicies(repo: string, number: number): Promise<PolicyRecord[]> {
    const { project } = await readRepo(repo)
    const records = await askList<PolicyRecord>(`${partsOf(repo).project}/_apis/policy/evaluations`, {
      artifactId: `vstfs:///CodeReview/CodeReviewId/${project?.id}/${number}`,
      'api-version': '7.1-preview.1',
    })
    return records.filter(({ configuration }) => configuration?.isEnabled !== false)
  }
  const readCommentThreads = async (repo: string, number: number) =>
    await askList<ThreadRecord>(`${pullPath(repo, number)}/threads`)
  const readIterations = (repo: string, number: number) =>
    askList<IterationRecord>(`${pullPath(repo, number)}/iterations`)
  const readStatuses = async (repo: string, sha: string) =>
    readStatusChecks(await askList<StatusRecord>(`${partsOf(repo).repo}/commits/${sha}/statuses`))

  async function readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]> {
    const readOne = async ({ repoFullName, filters }: WantedLists): Promise<Lists> => {
      const { id } = await readMe(repoFullName)
      const path = `${partsOf(repoFullName).repo}/pullrequests`
      const read = (more: Record<string, string> = {}) =>
        askPages<PullRecord>(path, { 'searchCriteria.status': 'active', ...more }, most)
      const fits: Record<PullRequestFilter, (pull: PullRecord) => boolean> = {
        reviewRequested: ({ reviewers = [] }) =>
          reviewers.some(reviewer => reviewer.id === id && !reviewer.vote && !reviewer.hasDeclined),
        // Azure DevOps has no assignees, so this list is always empty.
        assigned: () => false,
        yours: ({ createdBy }) => createdBy?.id === id,
        allOpen: () => true,
      }
      const own: Partial<Record<PullRequestFilter, string>> = {
        reviewRequested: 'searchCriteria.reviewerId',
        yours: 'searchCriteria.creatorId',
      }
      const all = await read()
      const lists = filters.map(async (filter): Promise<[PullRequestFilter, PullRequestSummary[]]> => {
        const criterion = own[filter]
        const pulls = criterion && all.length >= most ? await read({ [criterion]: id }) : all
        return [filter, pulls.filter(fits[filter]).map(toSummary(repoFullName))]
      })
      return Object.fromEntries(await Promise.all(lists))
    }
    return await Promise.all(wanted.map(readOne))
  }

  async function readFacts(repoName: string, number: number): Promise<PullRequestFacts> {
    const [record, repo, policies, threads] = await Promise.all([
      readPull(repoName, number),
      readRepo(repoName),
      // Policies and comments may fail to load, because the rest is still useful without them.
      readPolicies(repoName, number).catch(() => []),
      readCommentThreads(repoName, number).catch(() => []),
    ])
    const summary = toSummary(repoName)(record)
    const headSha = record.lastMergeSourceCommit?.commitId ?? ''
    const statuses = headSha ? await readStatuses(repoName, headSha).catch(() => []) : []
    return combineFacts({ record, repo, policies, threads, statuses, summary })
  }

  async function toCompletion(repo: string, number: number, request: PullRequestMergeRequest) {
    const { method, commitTitle, commitMessage, deleteBranch } = request
    const strategies = readStrategies(await readPolicies(repo, number).catch(() => []))
    const message = [commitTitle, commitMessage].filter(Boolean).join('\n\n')
    return {
      mergeStrategy: strategies[method],
      deleteSourceBranch: deleteBranch,
      ...(message && { mergeCommitMessage: message }),
    }
  }
  async function merge(repo: string, number: number, request: PullRequestMergeRequest): Promise<void> {
    const body = {
      status: 'completed',
      lastMergeSourceCommit: { commitId: request.headSha },
      completionOptions: await toCompletion(repo, number, request),
    }
    let now = await send<PullRecord>('PATCH', pullPath(repo, number), body)
    for (let look = 0; now.status === 'active' && look < MERGE_LOOKS; look++) {
      if (['conflicts', 'rejectedByPolicy', 'failure'].includes(now.mergeStatus ?? ''))
        throw new ForgeError('failed', now.mergeFailureMessage || 'Azure DevOps could not merge it.')
      await new Promise(done => setTimeout(done, MERGE_LOOK_MS))
      now = await readPull(repo, number)
    }
    if (now.status === 'active')
      throw new ForgeError('failed', 'Azure DevOps is still merging it. Refresh in a moment.')
  }
  /** Writes comments at lines of the diff that belongs to `commitId`. */
  async function commentOnLines(
    repo: string,
    number: number,
    commitId: string,
    comments: readonly PlacedComment[],
  ) {
    const path = pullPath(repo, number)
    const iteration = (await readIterations(repo, number)).findLast(
      ({ sourceRefCommit }) => sourceRefCommit?.commitId === commitId,
    )
    if (!iteration)
      throw new Error('It has new commits that you may not have seen. Refresh, then send your review again.')
    const { id } = iteration
    const { changeEntries = [] } = await ask<{ changeEntries?: ChangeRecord[] }>(
      `${path}/iterations/${id}/changes`,
      {
        $top: MOST_CHANGES,
      },
    )
    for (const comment of comments) {
      const threadContext = toPlace(comment)
      const change = changeEntries.find(({ item }) => item?.path === threadContext.filePath)
      await send('POST', `${path}/threads`, {
        comments: [{ parentCommentId: 0, content: comment.body, commentType: 'text' }],
        status: 'active',
        threadContext,
        pullRequestThreadContext: {
          ...(change?.changeTrackingId && { changeTrackingId: change.changeTrackingId }),
          // Naming the same iteration (push) twice stands for all changes of the pull request up to it.
          iterationContext: { firstComparingIteration: id, secondComparingIteration: id },
        },
      })
    }
  }
  /** Writes a comment whose thread has no status. An active thread may block the merge, and Orvo has no way to resolve it. */
  const say = (path: string, content: string) =>
    send<ThreadRecord>('POST', `${path}/threads`, {
      comments: [{ parentCommentId: 0, content, commentType: 'text' }],
    })
  async function submitReview(repo: string, number: number, review: PlacedReview): Promise<void> {
    const { event, body, comments, commitId } = review
    const path = pullPath(repo, number)
    const { id: me } = await readMe(repo)
    const texts = [...comments.map(comment => comment.body), ...(body ? [body] : [])]
    const isSame = ({ comments: [first] = [] }: ThreadRecord) =>
      first?.author?.id === me && !first.isDeleted && texts.includes(first.content ?? '')
    await sendInParts(
      texts,
      async () => {
        if (comments.length) await commentOnLines(repo, number, commitId, comments)
        if (body) await say(path, body)
        if (event !== 'comment') await send('PUT', `${path}/reviewers/${me}`, { vote: VOTES[event] })
      },
      async () => (await readCommentThreads(repo, number)).filter(isSame),
      thread => send('DELETE', `${path}/threads/${thread.id}/comments/${thread.comments?.[0]?.id ?? 1}`),
    )
  }

  const readPeople = (repo: string): Promise<PersonRecord[]> =>
    once(`people ${repo}`, async () => {
      const project = `${partsOf(repo).org}/_apis/projects/${(await readRepo(repo)).project?.id}`
      const { defaultTeam } = await ask<{ defaultTeam?: { id?: string } }>(project)
      const members = await askList<{ identity?: PersonRecord }>(
        `${project}/teams/${defaultTeam?.id}/members`,
      )
      return members.flatMap(({ identity }) => identity ?? [])
    })
  async function setReviewers(repo: string, number: number, add: string[], remove: string[]): Promise<void> {
    const path = `${pullPath(repo, number)}/reviewers`
    const people = add.length ? await readPeople(repo) : []
    for (const name of add) {
      const person = people.find(known => nameOf(known) === name)
      if (!person?.id)
        throw new ForgeError('notFound', `Azure DevOps knows nobody named ${name} in this project.`)
      await send('PUT', `${path}/${person.id}`, { vote: 0 })
    }
    if (!remove.length) return
    const { reviewers = [] } = await readPull(repo, number)
    for (const reviewer of reviewers)
      if (remove.includes(nameOf(reviewer) ?? '')) await send('DELETE', `${path}/${reviewer.id}`)
  }

  async function change(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const path = pullPath(repo, number)
    const update = (body: object) => send('PATCH', path, body)
    const commentPath = (id: string | number) => {
      const { thread, comment } = readCommentId(id)
      return `${path}/threads/${thread}/comments/${comment}`
    }
    switch (wanted.kind) {
      case 'merge':
        await merge(repo, number, wanted.request)
        break
      case 'enableAutoMerge':
        // Azure DevOps can't check the commit itself when it is told to merge later.
        requireSeen((await readPull(repo, number)).lastMergeSourceCommit?.commitId, wanted.request.headSha)
        await update({
          autoCompleteSetBy: { id: (await readMe(repo)).id },
          completionOptions: await toCompletion(repo, number, wanted.request),
        })
        break
      case 'disableAutoMerge':
        await update({ autoCompleteSetBy: { id: NOBODY } })
        break
      case 'setDraft':
        await update({ isDraft: wanted.draft })
        break
      case 'setOpen':
        await update({ status: wanted.open ? 'active' : 'abandoned' })
        break
      case 'edit': {
        const { title, body, base } = wanted.edit
        if (title !== undefined || body !== undefined)
          await update({
            ...(title !== undefined && { title }),
            ...(body !== undefined && { description: body }),
          })
        // The target branch needs a request of its own, because Azure DevOps doesn't accept it together with other changes.
        if (base !== undefined) await update({ targetRefName: `refs/heads/${base}` })
        break
      }
      case 'comment':
        await say(path, wanted.body)
        break
      case 'editComment':
        await send('PATCH', commentPath(wanted.target.id), { content: wanted.body })
        break
      case 'deleteComment':
        await send('DELETE', commentPath(wanted.target.id))
        break
      case 'reviewers':
        await setReviewers(repo, number, wanted.add, wanted.remove)
        break
      case 'rerun': {
        if (wanted.target.kind === 'actionsRun') throw new Error('Azure DevOps runs single builds again.')
        const policies = `${partsOf(repo).project}/_apis/policy/evaluations`
        const version = { 'api-version': '7.1-preview.1' }
        await ask(`${policies}/${wanted.target.checkRunId}`, version, { method: 'PATCH', body: null })
        break
      }
      case 'review':
        await submitReview(repo, number, wanted.submission)
        break
      case 'lineComment':
        await commentOnLines(repo, number, wanted.commitId, [wanted.comment])
        break
      case 'reply': {
        const { thread, comment } = readCommentId(wanted.inReplyTo)
        const body = { parentCommentId: Number(comment), content: wanted.body, commentType: 'text' }
        await send<CommentRecord>('POST', `${path}/threads/${thread}/comments`, body)
        break
      }
      case 'resolve': {
        const thread = `${path}/threads/${encodeURIComponent(wanted.threadNodeId)}`
        await send('PATCH', thread, { status: wanted.resolved ? 'fixed' : 'active' })
        break
      }
      case 'labels':
      case 'assignees':
      case 'react':
      case 'viewed':
        throw new Error('This isn’t possible at Azure DevOps from here.')
    }
    return {}
  }

  const listRepositories = (org: string) => askList<RepositoryRecord>(`${org}/_apis/git/repositories`)
  const ownOrg = `/${encodeURIComponent(toOrganization(organization))}`
  return {
    capabilities: {
      support: {
        'threads.viewedFiles': 'emulated',
        'threads.resolveReviewThread': true,
        'threads.updateComment': true,
        'threads.deleteComment': true,
        'threads.requestReview': true,
        'threads.removeReviewRequest': true,
        'attachments.fetch': true,
        'repos.assignableUsers': true,
        'checks.rerun': true,
        'checks.required': true,
      },
      terminology: forgeTerminology(origin),
      links: {
        repo: `${web}/{owner}/_git/{name}`,
        issue: `${web}/{owner}/_workitems/edit/{number}`,
        pullRequest: `${web}/{owner}/_git/{name}/pullrequest/{number}`,
        commit: `${web}/{owner}/_git/{name}/commit/{sha}`,
      },
    },
    pullRef: () => null,
    mergeRef: number => `refs/pull/${number}/merge`,
    async whoAmI() {
      if (ownOrg === '/') throw new ForgeError('notFound', 'Azure DevOps has no organization without a name.')
      kept.delete(`viewer ${ownOrg}`)
      const { login, name } = await viewer(ownOrg)
      // Any valid token tells who its owner is. Listing repositories shows that it can also read code.
      await listRepositories(ownOrg).catch((error: ForgeError) => {
        if (error.kind !== 'unauthorized') throw error
        throw new ForgeError('insufficientScopes', 'Its token may not read code.')
      })
      return { login, name, avatarUrl: null, scopes: null }
    },
    async findRepositories(text, limit) {
      const wanted = text?.toLowerCase() ?? ''
      const org = toOrganization(organization)
      const found = (await listRepositories(ownOrg)).flatMap(({ id, name, project, isDisabled }) => {
        const fullName = `${org}/${project?.name}/${name}`
        if (isDisabled || !fullName.toLowerCase().includes(wanted)) return []
        return {
          ...origin,
          id,
          fullName,
          description: null,
          cloneUrl: cloneAddress(origin, fullName),
          private: project?.visibility !== 'public',
          updatedAt: toTimeOrNull(project?.lastUpdateTime),
        }
      })
      return found
        .toSorted(
          (a, b) =>
            (b.updatedAt ?? '').localeCompare(a.updatedAt ?? '') || a.fullName.localeCompare(b.fullName),
        )
        .slice(0, limit)
    },
    readLists,
    readFacts,
    async readTimeline(repo, number) {
      const path = `${pullPath(repo, number)}/commits`
      const [threads, commits, { login }] = await Promise.all([
        readCommentThreads(repo, number),
        askList<CommitRecord>(path),
        readMe(repo),
      ])
      const entries = [
        ...commits.map(commit => readCommit(commit, repositoryPage(origin, repo))),
        ...threads.flatMap(thread => readConversation(thread, pullPage(repo, number))),
      ].toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? ''))
      return { entries, truncated: commits.length >= PAGE, viewerLogin: login, bodyReactions: null }
    },
    async readChecks(repo, sha, number) {
      try {
        const [statuses, policies] = await Promise.all([
          readStatuses(repo, sha),
          number === null ? [] : readPolicies(repo, number).catch(() => []),
        ])
        return [...readPolicyChecks(policies, web + partsOf(repo).project), ...statuses]
      } catch (error) {
        if ((error as ForgeError).kind === 'notFound') return null
        throw error
      }
    },
    async readThreads(repo, number) {
      const [threads, iterations, { login }] = await Promise.all([
        readCommentThreads(repo, number),
        readIterations(repo, number),
        readMe(repo),
      ])
      const page = pullPage(repo, number)
      return { threads: readThreads(threads, iterations, page), truncated: false, viewerLogin: login }
    },
    readViewedFiles: () => Promise.resolve([]),
    async readOptions(repo) {
      const people = (await readPeople(repo).catch(() => [])).flatMap(person => {
        const login = nameOf(person)
        return login ? { login, avatarUrl: null } : []
      })
      return { labels: [], assignees: [], reviewers: people }
    },
    async findForBranch(repo, headRepo, branch) {
      const pulls = await askList<PullRecord>(`${partsOf(repo).repo}/pullrequests`, {
        'searchCriteria.status': 'all',
        'searchCriteria.sourceRefName': `refs/heads/${branch}`,
        $top: 20,
      })
      const isFork = headRepo.toLowerCase() !== repo.toLowerCase()
      // Leaves out pull requests from other forks, which may have a branch with the same name.
      const forkId = isFork && pulls.length ? (await readRepo(headRepo)).id : undefined
      const own = pulls.filter(({ forkSource }) => forkSource?.repository?.id === forkId)
      const found = own.find(({ status }) => status === 'active') ?? own[0]
      return found ? toSummary(repo)(found) : null
    },
    defaultBranch: async repo => branchOf((await readRepo(repo)).defaultBranch) || 'main',
    ownerPicture: () => Promise.resolve(null),
    async open(repo, { title, body, base, head, headRepoFullName, draft }) {
      const isFork = headRepoFullName !== null && headRepoFullName !== repo
      const answer = await send<PullRecord>('POST', `${partsOf(repo).repo}/pullrequests`, {
        title,
        description: body,
        sourceRefName: `refs/heads/${head}`,
        targetRefName: `refs/heads/${base}`,
        isDraft: draft,
        ...(isFork && { forkSource: { repository: { id: (await readRepo(headRepoFullName)).id } } }),
      })
      return answer.pullRequestId
    },
    change,
  }
}
