import { type ForgeRef, forgeTerminology } from '@shared/forge-refs.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeRepository } from '@shared/pull-requests/forge-accounts.ts'
import type { Forge, Lists, PullRequestFacts, WantedLists } from '../forge.ts'
import { toTime, toTimeOrNull } from '../forge.ts'
import { ForgeError, webAddress } from '../http.ts'
import type {
  CommitRecord,
  LabelEventRecord,
  NoteRecord,
  ProjectRecord,
  RequestRecord,
  StatusRecord,
  UserRecord,
} from './records.ts'
import { openApi, PAGE, query } from './api.ts'
import { createChanges } from './change-requests.ts'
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

const MOST_NOTES = 500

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
  const api = openApi(origin, token)
  const {
    web,
    http,
    projectPath,
    requestPath,
    viewer,
    readProject,
    readRequest,
    readDiscussions,
    readApprovals,
  } = api
  const change = createChanges(api)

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
        mergeMethods: readMergeMethods(project, record),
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
