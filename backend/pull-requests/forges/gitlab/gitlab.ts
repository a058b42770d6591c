import { createHash } from 'node:crypto'
import { type ForgeRef, forgeTerminology } from '@shared/forge-refs.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeRepository } from '@shared/pull-requests/forge-accounts.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type {
  ChangeResult,
  Difference,
  Forge,
  Lists,
  PlacedComment,
  PlacedLine,
  PlacedReview,
  PullRequestChange,
  PullRequestFacts,
  WantedLists,
} from '../forge.ts'
import { requireSeen, sendInParts, toTime, toTimeOrNull } from '../forge.ts'
import { ForgeError, ForgeHttp, webAddress, webBase } from '../http.ts'
import {
  mergeState,
  readCheck,
  readCommit,
  readLabelEvent,
  readMergeMethods,
  readNote,
  readPipeline,
  readSummary,
  readThread,
} from './read-records.ts'
import type {
  ApprovalsRecord,
  ReviewerRecord,
  CommitRecord,
  DiscussionRecord,
  LabelEventRecord,
  NoteRecord,
  ProjectRecord,
  RequestRecord,
  StatusRecord,
  UserRecord,
} from './records.ts'

const PAGE = 100
const PROJECT_FRESH_MS = 5 * 60_000
const MOST_NOTES = 500

const query = (values: Record<string, string | number | boolean | null | undefined>) => {
  const given = Object.entries(values).filter(([, value]) => value !== null && value !== undefined)
  return new URLSearchParams(given.map(([key, value]) => [key, String(value)])).toString()
}
const lineCode = (path: string, { oldLine, newLine }: PlacedLine) =>
  `${createHash('sha1').update(path).digest('hex')}_${oldLine}_${newLine}`
const endOfRange = (path: string, line: PlacedLine) => ({
  line_code: lineCode(path, line),
  type: line.mark === '-' ? 'old' : line.mark === '+' ? 'new' : null,
  ...(line.mark !== '+' && { old_line: line.oldLine }),
  ...(line.mark !== '-' && { new_line: line.newLine }),
})

/** The person's rights for a merge request. */
interface OwnRights {
  pushToSourceBranch: boolean
  removeSourceBranch: boolean
  updateMergeRequest: boolean
}
const RIGHTS = `query Rights($project: ID!, $number: String!) {
  project(fullPath: $project) {
    mergeRequest(iid: $number) { userPermissions { pushToSourceBranch removeSourceBranch updateMergeRequest } }
  }
}`

/** Adapter for GitLab, either the public one or a self-hosted server. */
export function createGitLab(origin: ForgeRef, token: string): Forge {
  const web = webBase(origin)
  const headers = { Authorization: `Bearer ${token}` }
  const http = new ForgeHttp({ origin, base: `${web}/api/v4`, headers })
  const projectPath = (repo: string | number) => `/projects/${encodeURIComponent(repo)}`
  const requestPath = (repo: string, number: number) => `${projectPath(repo)}/merge_requests/${number}`

  let me: Promise<UserRecord> | undefined
  const viewer = () => {
    me ??= http.ask<UserRecord>('/user')
    me.catch(() => (me = undefined))
    return me
  }
  const projects = new Map<string, { readAt: number; project: Promise<ProjectRecord> }>()
  function readProject(repo: string | number): Promise<ProjectRecord> {
    const known = projects.get(String(repo))
    if (known && Date.now() - known.readAt < PROJECT_FRESH_MS) return known.project
    const project = http.ask<ProjectRecord>(projectPath(repo))
    projects.set(String(repo), { readAt: Date.now(), project })
    project.catch(() => projects.delete(String(repo)))
    return project
  }
  const readRequest = (repo: string, number: number) => http.ask<RequestRecord>(requestPath(repo, number))
  /**
   * Reads the person's rights from GitLab. They can't be derived from access levels, because administrators and members of invited
   * groups have access without any, and branches may be protected. If an older server doesn't answer, all actions are offered, and
   * GitLab refuses what isn't allowed.
   */
  async function readRights(project: string, number: number): Promise<OwnRights> {
    type Answer = { data?: { project?: { mergeRequest?: { userPermissions?: OwnRights } } } }
    const request = {
      method: 'POST',
      body: { query: RIGHTS, variables: { project, number: String(number) } },
    }
    const answer = await http.ask<Answer>(`${web}/api/graphql`, request).catch((): Answer => ({}))
    const offered = { pushToSourceBranch: true, removeSourceBranch: true, updateMergeRequest: true }
    return answer.data?.project?.mergeRequest?.userPermissions ?? offered
  }

  async function readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]> {
    const { username } = await viewer()
    const usual = { state: 'opened', order_by: 'updated_at', per_page: Math.min(most, PAGE) }
    const who: Record<Exclude<PullRequestFilter, 'allOpen'>, object> = {
      reviewRequested: { scope: 'all', reviewer_username: username },
      assigned: { scope: 'assigned_to_me' },
      yours: { scope: 'created_by_me' },
    }
    const read = async (path: string, more: object) =>
      (
        await http.askPages<RequestRecord>(
          `${path}/merge_requests?${query({ ...usual, ...more, with_labels_details: true })}`,
          most,
        )
      ).map(readSummary)
    // These searches find the person's pull requests in all projects, so each is made only once.
    const shared = new Map<string, ReturnType<typeof read>>()
    const readOwn = (filter: keyof typeof who) => {
      const found = shared.get(filter) ?? read('', who[filter])
      shared.set(filter, found)
      return found
    }
    const readOne = async ({ repoFullName, filters }: WantedLists): Promise<Lists> => {
      const lists: Lists = {}
      // The project may have been renamed since the remote was added.
      const { path_with_namespace: present } = await readProject(repoFullName).catch(() => ({
        path_with_namespace: repoFullName,
      }))
      const isHere = ({ repoFullName: name }: { repoFullName: string }) =>
        name.toLowerCase() === present.toLowerCase()
      for (const filter of filters)
        lists[filter] =
          filter === 'allOpen'
            ? await read(projectPath(repoFullName), { scope: 'all' })
            : (await readOwn(filter)).filter(isHere)
      return lists
    }
    return await Promise.all(wanted.map(readOne))
  }

  async function readFacts(repo: string, number: number): Promise<PullRequestFacts> {
    const [record, project, approvals, own] = await Promise.all([
      readRequest(repo, number),
      readProject(repo),
      readApprovals(repo, number),
      readRights(repo, number),
    ])
    const summary = { ...readSummary(record), repoFullName: project.path_with_namespace }
    if (approvals.approved_by?.length && approvals.approved !== false && !summary.reviewDecision)
      summary.reviewDecision = 'approved'
    const isFork = summary.isCrossRepository === true
    const source = isFork ? await readProject(record.source_project_id!).catch(() => null) : project
    const isOpen = summary.state === 'open'
    const mayMerge = record.user?.can_merge ?? true
    const changedFiles = parseInt(record.changes_count ?? '0', 10) || 0
    return {
      detail: {
        summary: { ...summary, changedFiles },
        headSha: record.sha ?? record.diff_refs?.head_sha ?? '',
        headRef: record.source_branch,
        baseRef: record.target_branch,
        isCrossRepository: isFork,
        headRepoFullName: source?.path_with_namespace ?? null,
        body: record.description ?? '',
        commits: 0,
        additions: 0,
        deletions: 0,
        changedFiles,
        mergeable: summary.mergeable ?? null,
        mergeableState: mergeState(record),
        requestedReviewers: (record.reviewers ?? []).flatMap(({ username }) =>
          approvals.approved_by?.some(({ user }) => user.username === username) ? [] : username,
        ),
        assignees: (record.assignees ?? []).map(({ username }) => username),
        milestone: record.milestone
          ? { title: record.milestone.title, htmlUrl: webAddress(record.milestone.web_url) }
          : null,
        linkedIssues: [],
        autoMerge: record.merge_when_pipeline_succeeds ? { mergeMethod: null, enabledBy: null } : null,
        createdAt: toTime(record.created_at),
        closedAt: toTimeOrNull(record.closed_at),
        mergedAt: toTimeOrNull(record.merged_at),
        mergedBy: (record.merge_user ?? record.merged_by)?.username ?? null,
      },
      rights: {
        merge: mayMerge,
        pushHead: own.pushToSourceBranch,
        update: own.updateMergeRequest,
        label: own.updateMergeRequest,
        mergeMethods: readMergeMethods(project),
        // The author has chosen this for the merge request. The project's setting is only the default for new ones.
        deleteBranchOnMerge: record.force_remove_source_branch ?? false,
        deleteHeadBranch: own.removeSourceBranch,
        // Unless the project requires a successful pipeline, a merge request can also be merged while its pipeline runs.
        enableAutoMerge: isOpen && mayMerge && summary.checks === 'pending',
        disableAutoMerge: isOpen && (record.merge_when_pipeline_succeeds ?? false),
        mergeQueue: false,
        queued: false,
        draft: true,
      },
      baseSha: record.diff_refs?.start_sha ?? null,
      headCloneUrl: source?.http_url_to_repo ?? null,
    }
  }

  const readDiscussions = (repo: string, number: number) =>
    http.askPages<DiscussionRecord>(`${requestPath(repo, number)}/discussions?per_page=${PAGE}`, 2000)

  async function readTimeline(repo: string, number: number) {
    const path = requestPath(repo, number)
    const [record, notes, commits, labels, { username }] = await Promise.all([
      readRequest(repo, number),
      // Reads the newest notes first. If a conversation is too long, its beginning is missing.
      http.askPages<NoteRecord>(`${path}/notes?per_page=${PAGE}&sort=desc`, MOST_NOTES),
      http.askPages<CommitRecord>(`${path}/commits?per_page=${PAGE}`, 250),
      http.askPages<LabelEventRecord>(`${path}/resource_label_events?per_page=${PAGE}`, PAGE).catch(() => []),
      viewer(),
    ])
    const talk = notes.filter(({ position }) => !position).map(note => readNote(note, record.web_url))
    const entries = [
      ...commits.map(readCommit),
      ...talk.toReversed().filter(entry => entry !== null),
      ...labels.map(readLabelEvent),
    ].toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? ''))
    return { entries, truncated: notes.length >= MOST_NOTES, viewerLogin: username, bodyReactions: null }
  }

  async function readThreads(repo: string, number: number) {
    const [record, discussions, { username }] = await Promise.all([
      readRequest(repo, number),
      readDiscussions(repo, number),
      viewer(),
    ])
    const threads = discussions.flatMap(discussion => readThread(discussion, record, username) ?? [])
    return { threads, truncated: false, viewerLogin: username }
  }

  async function findDiscussion(repo: string, number: number, noteId: ForgeItemId): Promise<string> {
    const discussions = await readDiscussions(repo, number)
    const found = discussions.find(({ notes }) => notes.some(({ id }) => String(id) === String(noteId)))
    if (!found) throw new ForgeError('notFound', 'This thread is gone. Refresh to see what is left.')
    return found.id
  }

  /** Describes the position of a comment. For an unchanged line, GitLab needs its number in both files. */
  function toPosition(record: RequestRecord, comment: PlacedComment) {
    const { path, previousPath, side, line, at, startsAt } = comment
    const place = at ?? { mark: side === 'LEFT' ? '-' : '+', oldLine: line, newLine: line }
    return {
      position_type: 'text',
      ...record.diff_refs,
      old_path: previousPath ?? path,
      new_path: path,
      ...(place.mark !== '+' && { old_line: place.oldLine }),
      ...(place.mark !== '-' && { new_line: place.newLine }),
      ...(at && startsAt && { line_range: { start: endOfRange(path, startsAt), end: endOfRange(path, at) } }),
    }
  }

  /** Reads who has approved. Required approvals are a paid feature, but every edition has this list. */
  const readApprovals = (repo: string, number: number) =>
    http.ask<ApprovalsRecord>(`${requestPath(repo, number)}/approvals`).catch((): ApprovalsRecord => ({}))
  /**
   * Sends a change for which GitLab also answers "401 Unauthorized" if the person lacks the right. The token itself may be valid.
   */
  async function askByRight(what: string, path: string, request: { method: string; body?: object }) {
    await http.ask(path, request).catch(async (error: ForgeError) => {
      if (error.kind !== 'unauthorized') throw error
      // Fails in the same way if the token isn't valid any more.
      await http.ask('/user')
      throw new ForgeError('forbidden', `GitLab doesn’t let you ${what} this merge request.`)
    })
  }
  /** Approves a merge request, unless the person has done so already. GitLab would refuse that. */
  async function approve(repo: string, number: number, sha: string): Promise<void> {
    const [{ approved_by: approvers = [] }, { username }] = await Promise.all([
      readApprovals(repo, number),
      viewer(),
    ])
    if (approvers.some(({ user }) => user.username === username)) return
    await askByRight('approve', `${requestPath(repo, number)}/approve`, { method: 'POST', body: { sha } })
  }

  /** Requests changes. GitLab accepts that only from reviewers, and answers others with a success although nothing was done. */
  async function requestChanges(
    repo: string,
    number: number,
    { reviewers }: RequestRecord,
    me: string,
  ): Promise<void> {
    const path = requestPath(repo, number)
    if (!reviewers?.some(({ username }) => username === me))
      await setPeople(repo, number, 'reviewers', { add: [me], remove: [] }).catch((error: Error) => {
        const text = `Only reviewers can request changes at GitLab, and you couldn't be made one. ${error.message}`
        throw new ForgeError('failed', text)
      })
    const body = { body: '/request_changes' }
    const note = await http.ask<{ id?: number }>(`${path}/notes`, { method: 'POST', body })
    // Older servers don't know this command, and publish it as a comment.
    if (note.id) await http.ask(`${path}/notes/${note.id}`, { method: 'DELETE' })
    const states = await http.ask<ReviewerRecord[]>(`${path}/reviewers`)
    if (!states.some(({ user, state }) => user.username === me && state === 'requested_changes'))
      throw new ForgeError('failed', 'GitLab didn’t take your request for changes. Send a comment instead.')
  }

  /** Drafts that couldn't be deleted after a failed review. */
  const leftDrafts = new Set<number>()
  /**
   * Publishes drafts of comments, all at once if possible, so that GitLab sends a single mail. That would include drafts which the
   * person has begun on GitLab's own page. If there are any, each draft is published on its own.
   */
  async function publishDrafts(path: string, ids: readonly number[]): Promise<void> {
    const waiting = await http.askPages<{ id: number }>(`${path}?per_page=${PAGE}`)
    const others = waiting.map(({ id }) => id).filter(id => !ids.includes(id))
    for (const id of others) if (leftDrafts.has(id)) await http.ask(`${path}/${id}`, { method: 'DELETE' })
    if (others.every(id => leftDrafts.has(id))) await http.ask(`${path}/bulk_publish`, { method: 'POST' })
    else for (const id of ids) await http.ask(`${path}/${id}/publish`, { method: 'PUT' })
  }
  /**
   * Sends a review. Its texts are created as drafts, so that GitLab refuses a wrong one before any is published. They are published
   * last, because a verdict can be repeated, while comments would appear twice.
   */
  async function submitReview(repo: string, number: number, review: PlacedReview): Promise<void> {
    const path = requestPath(repo, number)
    const { event, body, comments, commitId } = review
    const [record, { username }] = await Promise.all([readRequest(repo, number), viewer()])
    requireSeen(record.diff_refs?.head_sha, commitId)
    const texts: { note: string; position?: object }[] = comments.map(comment => ({
      note: comment.body,
      position: toPosition(record, comment),
    }))
    if (body) texts.push({ note: body })
    const isSame = (note: NoteRecord) =>
      note.author?.username === username && texts.some(text => text.note === note.body)
    const drafts: number[] = []
    try {
      for (const body of texts) {
        const { id } = await http.ask<{ id: number }>(`${path}/draft_notes`, { method: 'POST', body })
        drafts.push(id)
      }
      if (event === 'approve') await approve(repo, number, commitId)
      if (event === 'requestChanges') await requestChanges(repo, number, record, username)
      const readNewest = () => http.askPages<NoteRecord>(`${path}/notes?per_page=${PAGE}&sort=desc`, PAGE)
      if (drafts.length)
        await sendInParts(
          texts,
          () => publishDrafts(`${path}/draft_notes`, drafts),
          async () => (await readNewest()).filter(isSame),
          ({ id }) => http.ask(`${path}/notes/${id}`, { method: 'DELETE' }),
        )
    } catch (error) {
      for (const id of drafts)
        await http.ask(`${path}/draft_notes/${id}`, { method: 'DELETE' }).catch(() => leftDrafts.add(id))
      throw error
    }
  }

  async function userIds(logins: readonly string[]): Promise<number[]> {
    const found = logins.map(async login => {
      const [user] = await http.ask<UserRecord[]>(`/users?${query({ username: login })}`)
      if (!user) throw new ForgeError('notFound', `GitLab knows nobody named ${login}.`)
      return user.id
    })
    return await Promise.all(found)
  }
  async function setPeople(
    repo: string,
    number: number,
    kind: 'assignees' | 'reviewers',
    { add, remove }: Difference,
  ): Promise<void> {
    const record = await readRequest(repo, number)
    const kept = (record[kind] ?? []).filter(({ username }) => !remove.includes(username))
    const ids = [...new Set([...kept.map(({ id }) => id), ...(await userIds(add))])]
    const field = kind === 'assignees' ? 'assignee_ids' : 'reviewer_ids'
    // An empty list would be ignored by GitLab, while [0] removes everybody.
    const body = { [field]: ids.length ? ids : [0] }
    const set = await http.ask<RequestRecord>(requestPath(repo, number), { method: 'PUT', body })
    // Without a paid plan, GitLab silently keeps only the first person.
    const left = add.filter(login => !set[kind]?.some(({ username }) => username === login))
    if (left.length)
      throw new ForgeError(
        'failed',
        `GitLab left out ${left.join(', ')}. It may take only one ${kind.slice(0, -1)} here, and only people with access.`,
      )
  }

  async function change(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const path = requestPath(repo, number)
    const update = (body: object) => http.ask(path, { method: 'PUT', body })
    switch (wanted.kind) {
      case 'merge':
      case 'enableAutoMerge': {
        const { method, commitTitle, commitMessage, headSha, deleteBranch } = wanted.request
        const message = [commitTitle, commitMessage].filter(Boolean).join('\n\n')
        const field = method === 'squash' ? 'squash_commit_message' : 'merge_commit_message'
        await askByRight('merge', `${path}/merge`, {
          method: 'PUT',
          body: {
            sha: headSha,
            squash: method === 'squash',
            should_remove_source_branch: deleteBranch,
            ...(message && method !== 'rebase' && { [field]: message }),
            ...(wanted.kind === 'enableAutoMerge' && { merge_when_pipeline_succeeds: true }),
          },
        })
        break
      }
      case 'disableAutoMerge':
        await http.ask(`${path}/cancel_merge_when_pipeline_succeeds`, { method: 'POST' })
        break
      case 'setDraft': {
        // GitLab marks a draft by the beginning of its title.
        const title = (await readRequest(repo, number)).title.replace(/^(\[?(draft|wip)\]?:?\s*)+/i, '')
        await update({ title: wanted.draft ? `Draft: ${title}` : title })
        break
      }
      case 'setOpen':
        await update({ state_event: wanted.open ? 'reopen' : 'close' })
        break
      case 'edit': {
        const { title, body, base } = wanted.edit
        await update({
          ...(title !== undefined && { title }),
          ...(body !== undefined && { description: body }),
          ...(base !== undefined && { target_branch: base }),
        })
        break
      }
      case 'comment':
        await http.ask(`${path}/notes`, { method: 'POST', body: { body: wanted.body } })
        break
      case 'editComment':
        await http.ask(`${path}/notes/${wanted.target.id}`, { method: 'PUT', body: { body: wanted.body } })
        break
      case 'deleteComment':
        await http.ask(`${path}/notes/${wanted.target.id}`, { method: 'DELETE' })
        break
      case 'labels':
        await update({
          ...(wanted.add.length && { add_labels: wanted.add.join(',') }),
          ...(wanted.remove.length && { remove_labels: wanted.remove.join(',') }),
        })
        break
      case 'assignees':
      case 'reviewers':
        await setPeople(repo, number, wanted.kind, wanted)
        break
      case 'rerun': {
        if (wanted.target.kind === 'actionsRun') throw new Error('GitLab runs single jobs again.')
        const { head_pipeline: pipeline } = await readRequest(repo, number)
        const project = projectPath(pipeline?.project_id ?? repo)
        await http.ask(`${project}/jobs/${wanted.target.checkRunId}/retry`, { method: 'POST' })
        break
      }
      case 'review':
        await submitReview(repo, number, wanted.submission)
        break
      case 'lineComment': {
        const record = await readRequest(repo, number)
        requireSeen(record.diff_refs?.head_sha, wanted.commitId)
        const body = { body: wanted.comment.body, position: toPosition(record, wanted.comment) }
        await http.ask(`${path}/discussions`, { method: 'POST', body })
        break
      }
      case 'reply': {
        const discussion = await findDiscussion(repo, number, wanted.inReplyTo)
        const body = { body: wanted.body }
        await http.ask(`${path}/discussions/${discussion}/notes`, { method: 'POST', body })
        break
      }
      case 'resolve': {
        const discussion = encodeURIComponent(wanted.threadNodeId)
        const body = { resolved: wanted.resolved }
        await http.ask(`${path}/discussions/${discussion}`, { method: 'PUT', body })
        break
      }
      case 'react':
      case 'viewed':
        throw new Error('This isn’t possible at GitLab from here.')
    }
    return {}
  }

  const toRepository = (project: ProjectRecord): ForgeRepository => ({
    ...origin,
    id: String(project.id),
    fullName: project.path_with_namespace,
    description: project.description ?? null,
    cloneUrl: project.http_url_to_repo ?? `${web}/${project.path_with_namespace}.git`,
    private: project.visibility !== 'public',
    updatedAt: toTimeOrNull(project.last_activity_at),
  })
  return {
    capabilities: {
      support: {
        'threads.viewedFiles': 'emulated',
        'threads.resolveReviewThread': true,
        'threads.updateComment': true,
        'threads.deleteComment': true,
        'threads.setLabels': true,
        'threads.setAssignees': true,
        'threads.requestReview': true,
        'threads.removeReviewRequest': true,
        'threads.closingIssues': 'emulated',
        'attachments.upload': true,
        'attachments.fetch': true,
        'repos.labels': true,
        'repos.assignableUsers': true,
        'checks.rerun': true,
        'checks.required': true,
      },
      terminology: forgeTerminology(origin),
      links: {
        repo: `${web}/{owner}/{name}`,
        issue: `${web}/{owner}/{name}/-/issues/{number}`,
        pullRequest: `${web}/{owner}/{name}/-/merge_requests/{number}`,
        commit: `${web}/{owner}/{name}/-/commit/{sha}`,
      },
    },
    pullRef: number => `refs/merge-requests/${number}/head`,
    async whoAmI() {
      type Token = { scopes?: string[] }
      const [user, own] = await Promise.all([
        http.ask<UserRecord>('/user'),
        // Only personal access tokens can read their own scopes (rights). For others, the scopes stay unknown.
        http.ask<Token>('/personal_access_tokens/self').catch((): Token => ({})),
      ])
      return {
        login: user.username,
        name: user.name ?? null,
        avatarUrl: webAddress(user.avatar_url),
        scopes: own.scopes ?? null,
      }
    },
    async findRepositories(text, limit) {
      const order = { order_by: 'last_activity_at', per_page: Math.min(limit, PAGE) }
      const search = text ? { search: text, search_namespaces: true } : {}
      const path = `/projects?${query({ membership: true, ...order, ...search })}`
      return (await http.ask<ProjectRecord[]>(path)).map(toRepository)
    },
    readLists,
    readFacts,
    readTimeline,
    async readChecks(repo, sha, number) {
      // A merge request's pipeline may run in the fork, or on a temporary commit that merges the target branch.
      const record = number === null ? null : await readRequest(repo, number)
      const pipeline = record?.sha === sha ? record.head_pipeline : null
      const of = `${projectPath(pipeline?.project_id ?? repo)}/repository/commits/${pipeline?.sha ?? sha}`
      const path = `${of}/statuses?per_page=${PAGE}`
      try {
        return readPipeline(await http.askPages<StatusRecord>(path, 300), pipeline?.id).map(readCheck)
      } catch (error) {
        if ((error as ForgeError).kind === 'notFound') return null
        throw error
      }
    },
    readThreads,
    readViewedFiles: () => Promise.resolve([]),
    async readOptions(repo) {
      type Label = { name: string; color?: string }
      const [labels, members] = await Promise.all([
        http.askPages<Label>(`${projectPath(repo)}/labels?per_page=${PAGE}`, 500),
        http.askPages<UserRecord>(`${projectPath(repo)}/members/all?per_page=${PAGE}`, 500),
      ])
      const people = members.map(({ username, avatar_url: avatar }) => ({
        login: username,
        avatarUrl: webAddress(avatar),
      }))
      return {
        labels: labels.map(({ name, color }) => ({ name, color: color?.replace('#', '') ?? '' })),
        assignees: people,
        reviewers: people,
      }
    },
    async findForBranch(repo, headRepo, branch) {
      const wanted = { source_branch: branch, scope: 'all', order_by: 'updated_at', per_page: 20 }
      const path = `${projectPath(repo)}/merge_requests?${query(wanted)}`
      const [records, source] = await Promise.all([
        http.ask<RequestRecord[]>(path),
        readProject(headRepo).catch((error: ForgeError) => {
          if (error.kind !== 'notFound') throw error
          return null
        }),
      ])
      // Leaves out merge requests from other people's forks, which may have a branch with the same name.
      const own = source ? records.filter(record => record.source_project_id === source.id) : []
      const found = own.find(({ state }) => state === 'opened') ?? own[0]
      return found ? readSummary(found) : null
    },
    defaultBranch: async repo => (await readProject(repo)).default_branch ?? 'main',
    async ownerPicture(repo) {
      const { avatar_url: own, namespace } = await readProject(repo)
      const address = own ?? namespace?.avatar_url
      // The addresses of groups' pictures lack the host.
      return address ? webAddress(new URL(address, web).href) : null
    },
    async open(repo, { title, body, base, head, headRepoFullName, draft }) {
      const source = headRepoFullName ?? repo
      const isFork = source !== repo
      const answer = await http.ask<{ iid: number }>(`${projectPath(source)}/merge_requests`, {
        method: 'POST',
        body: {
          title: draft ? `Draft: ${title}` : title,
          description: body,
          source_branch: head,
          target_branch: base,
          ...(isFork && { target_project_id: (await readProject(repo)).id }),
        },
      })
      return answer.iid
    },
    change,
    async upload(repo, { name, contentType, data }) {
      const form = new FormData()
      form.append('file', new Blob([new Uint8Array(data)], { type: contentType }), name)
      const path = `${projectPath(repo)}/uploads`
      return (await http.ask<{ markdown: string }>(path, { method: 'POST', form })).markdown
    },
  }
}
