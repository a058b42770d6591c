import { type ForgeRef, isDefaultForgeRef } from '@shared/forge-refs.ts'
import type { CheckRun } from '@shared/pull-requests/checks.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import { FORGE_CAPABILITY_KEYS, type ForgeRepository } from '@shared/pull-requests/forge-accounts.ts'
import type { ReactionTarget } from '@shared/pull-requests/reactions.ts'
import type { ReviewLineComment, ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import {
  type ChangeResult,
  comesFrom,
  type Forge,
  type Lists,
  type PullRequestChange,
  requireSeen,
  type WantedLists,
} from '../forge.ts'
import { ForgeError, ForgeHttp, githubAddress, restrictingOrg, webAddress, webBase } from '../http.ts'
import * as questions from './questions.ts'
import {
  readCheck,
  readFacts,
  readReactions,
  readSummary,
  readThread,
  readTimelineItem,
} from './read-records.ts'
import {
  type CheckNode,
  type FactsAnswer,
  type InPull,
  type Nodes,
  nodesOf,
  type PersonNode,
  type ReactionGroup,
  type RepositoryRecord,
  type SummaryNode,
  type ThreadNode,
  type TimelineNode,
} from './records.ts'

const SEARCHES: Record<PullRequestFilter, string> = {
  reviewRequested: ' review-requested:@me',
  assigned: ' assignee:@me',
  yours: ' author:@me',
  allOpen: '',
}
/** How many lists are read with one request. With more, GitHub takes too long and gives up. */
const LISTS_AT_ONCE = 12
const PAGE = 100
const MARKED_AT_ONCE = 50
const TIMELINE_PAGES = 5
const VERDICTS: Record<ReviewVerdict, string> = {
  comment: 'COMMENT',
  approve: 'APPROVE',
  requestChanges: 'REQUEST_CHANGES',
}
const KINDS_OF_ERROR: Record<string, ForgeError['kind']> = {
  NOT_FOUND: 'notFound',
  FORBIDDEN: 'forbidden',
  INSUFFICIENT_SCOPES: 'insufficientScopes',
  RATE_LIMITED: 'rateLimited',
}

interface QuestionError {
  type?: string
  extensions?: { saml_failure?: boolean; code?: string; fieldName?: string }
  message: string
  path?: (string | number)[]
}
interface SearchPage {
  pageInfo: { hasNextPage: boolean; endCursor: string | null }
  nodes: (SummaryNode | null)[]
}
type Repository = { owner: string; name: string }

function split(repoFullName: string): Repository {
  const [owner = '', name = ''] = repoFullName.split('/')
  return { owner, name }
}
const restBase = (origin: ForgeRef) => {
  if (!isDefaultForgeRef(origin)) return `${webBase(origin)}/api/v3`
  return githubAddress() ?? 'https://api.github.com'
}

const toThread = ({ path, side, line, startLine, startSide, body }: ReviewLineComment) => ({
  path,
  side,
  line,
  body,
  ...(startLine && startLine < line && { startLine, startSide: startSide ?? side }),
})

/** Adapter for GitHub, either the public one or a company's own server. */
export function createGitHub(origin: ForgeRef, token: string): Forge {
  const base = restBase(origin)
  const http = new ForgeHttp({
    origin,
    base,
    headers: {
      Authorization: `Bearer ${token}`,
      Accept: 'application/vnd.github+json',
      'X-GitHub-Api-Version': '2022-11-28',
    },
  })
  const graphql = isDefaultForgeRef(origin) ? `${base}/graphql` : `${webBase(origin)}/api/graphql`
  /**
   * Ids of comments in GitHub's GraphQL API, by kind and by their id in the REST API. Reactions need the former, while Orvo
   * otherwise uses the latter.
   */
  const nodeIds = new Map<string, string>()

  function explain({ type = '', message, extensions }: QuestionError): ForgeError {
    const org = restrictingOrg(message)
    if (org) return new ForgeError('orgAccessRestricted', message, { org })
    if (extensions?.saml_failure) return new ForgeError('ssoRequired', message)
    const kind = KINDS_OF_ERROR[type] ?? (message.startsWith('Could not resolve to') ? 'notFound' : 'failed')
    if (kind === 'rateLimited') return http.limited(Date.now() + 60_000)
    if (kind === 'notFound')
      return new ForgeError(kind, "GitHub doesn't have this, or your account can't see it.")
    // GitHub says this when it takes too long. The change may be made all the same.
    return new ForgeError(kind, message, { isUnanswered: message.startsWith('Something went wrong') })
  }
  /** Fields that a company's older server doesn't know. Later requests leave them out. */
  const unknownFields = new Set<string>()
  const withoutUnknown = (query: string) =>
    [...unknownFields].reduce(
      (text, field) => text.replaceAll(new RegExp(`(?<![$.])\\b${field}\\b`, 'g'), ''),
      query,
    )

  /** Sends a GraphQL request. Errors come with status 200, and often together with a part of the data. */
  async function askWhole<T>(
    query: string,
    variables: object,
  ): Promise<{ data: T; errors: QuestionError[] }> {
    type Answer = { data?: T | null; errors?: QuestionError[] }
    const body = { query: withoutUnknown(query), variables }
    const { data, errors = [] } = await http.ask<Answer>(graphql, { method: 'POST', body })
    const missing = errors.flatMap(({ extensions }) =>
      extensions?.code === 'undefinedField' && extensions.fieldName ? extensions.fieldName : [],
    )
    if (missing.some(field => !unknownFields.has(field))) {
      for (const field of missing) if (/^\w+$/.test(field)) unknownFields.add(field)
      return await askWhole(query, variables)
    }
    if (!data && errors[0]) throw explain(errors[0])
    if (!data)
      throw new ForgeError('failed', 'GitHub gave an empty answer. Try again in a moment.', {
        isUnanswered: true,
      })
    return { data, errors }
  }
  async function ask<T>(query: string, variables: object): Promise<T> {
    const { data, errors } = await askWhole<T>(query, variables)
    if (errors[0]) throw explain(errors[0])
    return data
  }
  const change = (question: string, input: object) => ask<Record<string, never>>(question, { input })

  async function pullAndHead(repo: string, number: number) {
    type Answer = InPull<{ id: string; headRefOid: string }>
    return (await ask<Answer>(questions.PULL_ID, { ...split(repo), number })).repository.pullRequest
  }
  const pullId = async (repo: string, number: number) => (await pullAndHead(repo, number)).id

  /** Present names of repositories, by the names of the remotes. A search finds nothing under a former name. */
  const presentNames = new Map<string, string>()
  const presentName = (repo: string) => presentNames.get(repo) ?? repo.toLowerCase()

  async function readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]> {
    const lists: Lists[] = wanted.map(() => ({}))
    let open = wanted.flatMap(({ repoFullName, filters }, index) =>
      filters.map(filter => ({ index, filter, repoFullName, after: null as string | null })),
    )
    for (let isFirst = true; open.length; isFirst = false) {
      const asked = open.slice(0, LISTS_AT_ONCE)
      const repositories = isFirst ? wanted.slice(0, LISTS_AT_ONCE) : []
      const places = repositories.flatMap(({ repoFullName }, i) => {
        const { owner, name } = split(repoFullName)
        return [
          [`owner${i}`, owner],
          [`name${i}`, name],
        ]
      })
      const more: typeof open = []
      const names = asked.map(({ repoFullName }) => presentName(repoFullName))
      const variables = Object.fromEntries(
        asked.flatMap(({ filter, after }, i) => [
          [
            `search${i}`,
            `repo:${names[i]} is:pr is:open archived:false sort:updated-desc${SEARCHES[filter]}`,
          ],
          [`after${i}`, after],
        ]),
      )
      const first = Math.min(most, PAGE)
      const question = questions.listsQuestion(asked.length, repositories.length)
      const given = { ...variables, ...Object.fromEntries(places), first }
      type Answer = Record<`search${number}`, SearchPage | null> &
        Record<`repo${number}`, { nameWithOwner: string } | null>
      const { data: answer, errors } = await askWhole<Answer>(question, given)
      for (const [i, { repoFullName }] of repositories.entries()) {
        const name = answer[`repo${i}`]?.nameWithOwner
        if (name) presentNames.set(repoFullName, name.toLowerCase())
      }
      const closed = new Set<number>()
      for (const error of errors) {
        const at = /^repo(\d+)$/.exec(String(error.path?.[0]))?.[1]
        // If only one repository was asked for, its error is thrown. Otherwise, the others can still be read.
        if (wanted.length === 1) throw explain(error)
        if (at) closed.add(Number(at))
      }
      open = open.filter(({ index }) => !closed.has(index))
      for (const [i, list] of asked.entries()) {
        const page = answer[`search${i}`]
        if (!page || closed.has(list.index)) continue
        // The search was made under a former name, which only this answer has told.
        if (presentName(list.repoFullName) !== names[i]) {
          more.push(list)
          continue
        }
        const found = (lists[list.index]![list.filter] ??= [])
        for (const node of page.nodes) if (node?.number) found.push(readSummary(node))
        if (page.pageInfo.hasNextPage && found.length < most)
          more.push({ ...list, after: page.pageInfo.endCursor })
      }
      open = [...open.filter(list => !asked.includes(list)), ...more]
    }
    return lists
  }

  async function readTimeline(repo: string, number: number) {
    type Answer = InPull<{ reactionGroups?: ReactionGroup[]; timelineItems: Nodes<TimelineNode> }>
    const items: TimelineNode[] = []
    let before: string | null = null
    for (let page = 1; ; page++) {
      const answer: Answer = await ask<Answer>(questions.TIMELINE, { ...split(repo), number, before })
      const { timelineItems, reactionGroups } = answer.repository.pullRequest
      items.unshift(...nodesOf(timelineItems))
      const { hasPreviousPage = false, startCursor = null } = timelineItems.pageInfo ?? {}
      before = startCursor
      if (hasPreviousPage && before && page < TIMELINE_PAGES) continue
      for (const { __typename, id, fullDatabaseId } of items)
        if (__typename === 'IssueComment') nodeIds.set(`issueComment ${fullDatabaseId}`, id!)
      // Leaves out the "closed" event that GitHub adds after each merge.
      const told = items.filter(
        ({ __typename }, i) => __typename !== 'ClosedEvent' || items[i - 1]?.__typename !== 'MergedEvent',
      )
      return {
        entries: told.map(readTimelineItem),
        truncated: hasPreviousPage,
        viewerLogin: answer.viewer?.login ?? null,
        bodyReactions: readReactions(reactionGroups),
      }
    }
  }

  /** Reads a long list from both ends at the same time. That halves the number of requests that have to wait for each other. */
  async function readBothEnds<T>(question: string, repo: string, number: number, keyOf: (node: T) => string) {
    type Answer = InPull<{ start?: Nodes<T>; end?: Nodes<T> }>
    const fromStart: T[] = []
    const fromEnd: T[] = []
    let [after, before]: (string | null)[] = [null, null]
    for (let round = 0; ; round++) {
      const variables = { ...split(repo), number, after, before, fromStart: true, fromEnd: round > 0 }
      const answer: Answer = await ask<Answer>(question, variables)
      const { start, end } = answer.repository.pullRequest
      fromStart.push(...nodesOf(start))
      fromEnd.unshift(...nodesOf(end))
      after = start?.pageInfo?.endCursor ?? null
      before = end?.pageInfo?.startCursor ?? null
      const total = start?.totalCount ?? 0
      if (start?.pageInfo?.hasNextPage && fromStart.length + fromEnd.length < total) continue
      // The two ends may overlap within a page, so records that came twice are left out.
      const known = new Set(fromStart.map(keyOf))
      const nodes = [...fromStart, ...fromEnd.filter(node => !known.has(keyOf(node)))]
      return { nodes, total, viewerLogin: answer.viewer?.login ?? null }
    }
  }
  async function readThreads(repo: string, number: number) {
    const read = await readBothEnds<ThreadNode>(questions.THREADS, repo, number, ({ id }) => id)
    for (const thread of read.nodes)
      for (const comment of nodesOf(thread.comments))
        nodeIds.set(`reviewComment ${comment.fullDatabaseId}`, comment.id)
    return {
      threads: read.nodes.map(readThread).filter(({ comments }) => comments.length),
      truncated: read.nodes.length < read.total,
      viewerLogin: read.viewerLogin,
    }
  }

  async function readChecks(repo: string, sha: string, number: number | null): Promise<CheckRun[] | null> {
    type Commit = { oid?: string; statusCheckRollup?: { contexts: Nodes<CheckNode> } | null } | null
    const runs: CheckRun[] = []
    for (let after: string | null = null; ;) {
      const question = number === null ? questions.COMMIT_CHECKS : questions.PULL_CHECKS
      const variables = { ...split(repo), sha, after, ...(number !== null && { number }) }
      const answer: { repository: { object: Commit } } = await ask(question, variables)
      const commit = answer.repository.object
      if (!commit?.oid) return null
      const contexts = commit.statusCheckRollup?.contexts
      runs.push(...nodesOf(contexts).map(readCheck))
      if (!contexts?.pageInfo?.hasNextPage) return runs
      after = contexts.pageInfo.endCursor ?? null
    }
  }

  async function readViewedFiles(repo: string, number: number): Promise<string[]> {
    type File = { path: string; viewerViewedState?: string }
    const { nodes } = await readBothEnds<File>(questions.VIEWED_FILES, repo, number, ({ path }) => path)
    return nodes.flatMap(({ path, viewerViewedState }) => (viewerViewedState === 'VIEWED' ? path : []))
  }

  /** Returns the GraphQL id of what a reaction is for, because comments are otherwise known by their REST id. */
  async function reactionSubject(repo: string, number: number, { kind, id }: ReactionTarget) {
    if (kind === 'pullRequest') return await pullId(repo, number)
    const known = nodeIds.get(`${kind} ${id}`)
    if (known) return known
    const place = kind === 'issueComment' ? 'issues' : 'pulls'
    return (await http.ask<{ node_id: string }>(`/repos/${repo}/${place}/comments/${id}`)).node_id
  }
  async function react(repo: string, number: number, target: ReactionTarget, content: string) {
    const subjectId = await reactionSubject(repo, number, target)
    const word = { '+1': 'THUMBS_UP', '-1': 'THUMBS_DOWN' }[content] ?? content.toUpperCase()
    type Reacted = { reactionGroups?: ReactionGroup[] }
    const { node } = await ask<{ node: Reacted | null }>(questions.REACTED, { id: subjectId })
    const isGiven = node?.reactionGroups?.find(group => group.content === word)?.viewerHasReacted
    const input = { subjectId, content: word }
    const answer = await ask<{ addReaction?: Reacted; removeReaction?: Reacted }>(
      isGiven ? questions.MUTATIONS.unreact : questions.MUTATIONS.react,
      { input },
    )
    const { reactionGroups } = answer.addReaction ?? answer.removeReaction ?? {}
    return { reactions: readReactions(reactionGroups) }
  }

  async function merge(repo: string, number: number, { request }: PullRequestChange & { kind: 'merge' }) {
    const { repository } = await ask<FactsAnswer>(questions.FACTS, { ...split(repo), number })
    const pull = repository.pullRequest
    if (pull.isMergeQueueEnabled) {
      const input = { pullRequestId: pull.id, expectedHeadOid: request.headSha }
      await change(questions.MUTATIONS.enqueue, input)
      return { isQueued: true }
    }
    const { method, commitTitle, commitMessage, headSha } = request
    const texts = method !== 'rebase' && {
      ...(commitTitle && { commit_title: commitTitle }),
      commit_message: commitMessage,
    }
    const body = { merge_method: method, sha: headSha, ...texts }
    await http.ask(`/repos/${repo}/pulls/${number}/merge`, { method: 'PUT', body })
    if (!request.deleteBranch) return {}
    // Deletes the branch in the repository that it came from, because the target's repository may have one of the same name.
    const from = pull.headRepository
    if (!from || pull.headRefName === from.defaultBranchRef?.name)
      return { headBranchDeleteError: 'It is no branch that can be deleted.' }
    try {
      const ref = (pull.headRefName ?? '').split('/').map(encodeURIComponent).join('/')
      await http.ask(`/repos/${from.nameWithOwner}/git/refs/heads/${ref}`, { method: 'DELETE' })
    } catch (error) {
      // A missing branch is no error: some repositories delete merged branches themselves.
      if (!/Reference does not exist/.test((error as Error).message))
        return { headBranchDeleteError: (error as Error).message }
    }
    return {}
  }

  async function setLabels(repo: string, number: number, add: string[], remove: string[]): Promise<void> {
    type Answer = { repository: { labels?: Nodes<{ id: string; name: string }> } }
    const { repository } = await ask<Answer>(questions.OPTIONS, split(repo))
    const idsOf = (names: string[]) =>
      names.flatMap(name => nodesOf(repository.labels).find(label => label.name === name)?.id ?? [])
    const labelableId = await pullId(repo, number)
    if (add.length) await change(questions.MUTATIONS.addLabels, { labelableId, labelIds: idsOf(add) })
    if (remove.length)
      await change(questions.MUTATIONS.removeLabels, { labelableId, labelIds: idsOf(remove) })
  }
  async function markFiles(
    repo: string,
    number: number,
    { commitId, paths, viewed }: PullRequestChange & { kind: 'viewed' },
  ): Promise<void> {
    const { id: pullRequestId, headRefOid } = await pullAndHead(repo, number)
    // GitHub marks files at the newest commit, so changes that the person hasn't seen would count as viewed, too.
    if (viewed) requireSeen(headRefOid, commitId)
    for (let start = 0; start < paths.length; start += MARKED_AT_ONCE) {
      const inputs = paths
        .slice(start, start + MARKED_AT_ONCE)
        .map((path, index) => [`file${index}`, { pullRequestId, path }] as const)
      await ask(questions.markFilesQuestion(inputs.length, viewed), Object.fromEntries(inputs))
    }
  }
  async function setPeople(path: string, field: string, add: string[], remove: string[]): Promise<void> {
    if (add.length) await http.ask(path, { method: 'POST', body: { [field]: add } })
    if (remove.length) await http.ask(path, { method: 'DELETE', body: { [field]: remove } })
  }

  async function apply(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const pulls = `/repos/${repo}/pulls`
    const issues = `/repos/${repo}/issues`
    const { MUTATIONS } = questions
    const withPull = async (question: string, input: object = {}) => {
      await change(question, { pullRequestId: await pullId(repo, number), ...input })
    }
    switch (wanted.kind) {
      case 'merge':
        return await merge(repo, number, wanted)
      case 'react':
        return await react(repo, number, wanted.target, wanted.content)
      case 'enableAutoMerge': {
        const { method, commitTitle, commitMessage, headSha } = wanted.request
        await withPull(MUTATIONS.enableAutoMerge, {
          mergeMethod: method.toUpperCase(),
          expectedHeadOid: headSha,
          ...(method !== 'rebase' && { commitHeadline: commitTitle, commitBody: commitMessage }),
        })
        break
      }
      case 'disableAutoMerge':
        await withPull(MUTATIONS.disableAutoMerge)
        break
      case 'setDraft':
        await withPull(wanted.draft ? MUTATIONS.draft : MUTATIONS.ready)
        break
      case 'setOpen': {
        const body = { state: wanted.open ? 'open' : 'closed' }
        await http.ask(`${pulls}/${number}`, { method: 'PATCH', body })
        break
      }
      case 'edit':
        await http.ask(`${pulls}/${number}`, { method: 'PATCH', body: wanted.edit })
        break
      case 'comment':
        await http.ask(`${issues}/${number}/comments`, { method: 'POST', body: { body: wanted.body } })
        break
      case 'editComment':
      case 'deleteComment': {
        const { kind, id } = wanted.target
        const path = `${kind === 'issueComment' ? issues : pulls}/comments/${id}`
        const isEdit = wanted.kind === 'editComment'
        await http.ask(path, isEdit ? { method: 'PATCH', body: { body: wanted.body } } : { method: 'DELETE' })
        break
      }
      case 'labels':
        await setLabels(repo, number, wanted.add, wanted.remove)
        break
      case 'assignees':
        await setPeople(`${issues}/${number}/assignees`, 'assignees', wanted.add, wanted.remove)
        break
      case 'reviewers':
        await setPeople(`${pulls}/${number}/requested_reviewers`, 'reviewers', wanted.add, wanted.remove)
        break
      case 'rerun': {
        const { target } = wanted
        const path =
          target.kind === 'actionsRun'
            ? `actions/runs/${target.runId}/rerun-failed-jobs`
            : `check-runs/${target.checkRunId}/rerequest`
        await http.ask(`/repos/${repo}/${path}`, { method: 'POST' })
        break
      }
      case 'review': {
        const { event, body, comments, commitId } = wanted.submission
        // Uses GraphQL, because the REST API would require a text for some verdicts.
        await withPull(MUTATIONS.review, {
          event: VERDICTS[event],
          commitOID: commitId,
          ...(body && { body }),
          threads: comments.map(toThread),
        })
        break
      }
      case 'lineComment': {
        const { startLine, startSide, ...comment } = toThread(wanted.comment)
        const range = startLine ? { start_line: startLine, start_side: startSide } : {}
        const body = { ...comment, ...range, commit_id: wanted.commitId }
        await http.ask(`${pulls}/${number}/comments`, { method: 'POST', body })
        break
      }
      case 'reply': {
        const path = `${pulls}/${number}/comments/${wanted.inReplyTo}/replies`
        await http.ask(path, { method: 'POST', body: { body: wanted.body } })
        break
      }
      case 'resolve':
        await change(wanted.resolved ? MUTATIONS.resolve : MUTATIONS.unresolve, {
          threadId: wanted.threadNodeId,
        })
        break
      case 'viewed':
        await markFiles(repo, number, wanted)
    }
    return {}
  }

  const toRepository = (record: RepositoryRecord): ForgeRepository => ({
    ...origin,
    id: String(record.id),
    fullName: record.full_name,
    description: record.description ?? null,
    cloneUrl: record.clone_url ?? `${webBase(origin)}/${record.full_name}.git`,
    private: record.private ?? false,
    updatedAt: record.updated_at ?? null,
  })
  const web = webBase(origin)
  async function findOptions(repo: string, text?: string) {
    type Answer = {
      repository: {
        labels?: Nodes<{ name: string; color?: string }>
        assignableUsers?: Nodes<PersonNode>
      }
    }
    const { repository } = await ask<Answer>(questions.OPTIONS, { ...split(repo), text })
    const people = nodesOf(repository.assignableUsers).flatMap(({ login, avatarUrl }) =>
      login ? { login, avatarUrl } : [],
    )
    const labels = nodesOf(repository.labels).map(({ name, color = '' }) => ({ name, color }))
    return { labels, assignees: people, reviewers: people }
  }

  return {
    capabilities: {
      support: Object.fromEntries(FORGE_CAPABILITY_KEYS.map(key => [key, key !== 'attachments.upload'])),
      links: {
        repo: `${web}/{owner}/{name}`,
        issue: `${web}/{owner}/{name}/issues/{number}`,
        pullRequest: `${web}/{owner}/{name}/pull/{number}`,
        commit: `${web}/{owner}/{name}/commit/{sha}`,
      },
    },
    pullRef: number => `refs/pull/${number}/head`,
    async whoAmI() {
      type User = PersonNode & { name?: string | null; avatar_url?: string }
      const { body, headers } = await http.send<User>('/user')
      const scopes = headers.get('x-oauth-scopes')
      return {
        login: body.login ?? '',
        name: body.name ?? null,
        avatarUrl: body.avatar_url ?? null,
        scopes:
          scopes
            ?.split(',')
            .map(scope => scope.trim())
            .filter(Boolean) ?? null,
      }
    },
    async findRepositories(query, limit) {
      const size = `per_page=${Math.min(limit, PAGE)}`
      if (!query)
        return (await http.ask<RepositoryRecord[]>(`/user/repos?sort=updated&${size}`)).map(toRepository)
      // Searches only in names, because descriptions match far too much. Quotes and colons are removed, because GitHub would take
      // them for search operators.
      const words = query.replaceAll(/[":]/g, ' ').trim()
      const search = encodeURIComponent(`${words} in:name fork:true`)
      const path = `/search/repositories?q=${search}&${size}`
      return (await http.ask<{ items?: RepositoryRecord[] }>(path)).items?.map(toRepository) ?? []
    },
    readLists,
    readFacts: async (repo, number) =>
      readFacts(await ask<FactsAnswer>(questions.FACTS, { ...split(repo), number })),
    readTimeline,
    readChecks,
    readThreads,
    readViewedFiles,
    readOptions: repo => findOptions(repo),
    searchOptions: findOptions,
    async findForBranch(repo, headRepo, branch) {
      type Answer = { repository: { pullRequests: Nodes<SummaryNode> } }
      const { repository } = await ask<Answer>(questions.BRANCH, { ...split(repo), branch })
      const found = nodesOf(repository.pullRequests).filter(({ headRepository, isCrossRepository: isFork }) =>
        comesFrom({ from: headRepository?.nameWithOwner, isFork }, headRepo, repo),
      )
      const pull = found.find(({ state }) => state === 'OPEN') ?? found[0]
      return pull ? readSummary(pull) : null
    },
    defaultBranch: async repo =>
      (await http.ask<RepositoryRecord>(`/repos/${repo}`)).default_branch ?? 'main',
    ownerPicture: async repo =>
      webAddress((await http.ask<RepositoryRecord>(`/repos/${repo}`)).owner?.avatar_url),
    async open(repo, { title, body, base: into, head, headRepoFullName, draft }) {
      const owner = headRepoFullName && headRepoFullName !== repo ? `${split(headRepoFullName).owner}:` : ''
      const answer = await http.ask<{ number: number }>(`/repos/${repo}/pulls`, {
        method: 'POST',
        body: { title, body, base: into, head: owner + head, draft },
      })
      return answer.number
    },
    change: apply,
  }
}
