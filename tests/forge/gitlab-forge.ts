import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Call, ForgeServer, now, Refusal } from './forge-server.ts'
import { BareRepository } from './git-server.ts'

type Value = null | boolean | number | string | Value[] | { [key: string]: Value | undefined }
type Part = Record<string, Value | undefined>

/** A recorded response of the real forge, which shows the fields of a record. */
const RECORDED = JSON.parse(
  readFileSync(join(import.meta.dirname, 'descriptions', 'gitlab-merge-request.json'), 'utf8'),
) as Part
const EMPTY: Record<string, Value> = { string: 'unset', number: 0, boolean: false, array: [] }
const typeOf = (value: unknown) => (value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value)

/** Fills in missing fields of the recorded response with empty values. */
function complete(example: Value | undefined, given: Value | undefined): Value {
  if (typeOf(example) !== 'object') return given ?? EMPTY[typeOf(example)] ?? null
  if (given === null) return null
  const [known, own] = [example as Part, (given ?? {}) as Part]
  const keys = [...new Set([...Object.keys(known), ...Object.keys(own)])]
  return Object.fromEntries(keys.map(key => [key, key in known ? complete(known[key], own[key]) : own[key]]))
}
function shapeFault(example: Part, answer: Part, at = ''): string | undefined {
  for (const [key, was] of Object.entries(example)) {
    const is = answer[key]
    if (!(key in answer)) return `${at}.${key} is missing`
    if (was === null || is === null) continue
    if (typeOf(was) !== typeOf(is)) return `${at}.${key} is ${typeOf(is)}, not ${typeOf(was)}`
    const inner = typeOf(was) === 'object' ? shapeFault(was as Part, is as Part, `${at}.${key}`) : undefined
    if (inner) return inner
  }
  return undefined
}

interface Note {
  id: number
  author: string
  body: string
  createdAt: string
  system: boolean
  resolved: boolean
  position?: Part
}
interface Discussion {
  id: string
  notes: Note[]
}
export interface MergeRequest {
  id: number
  iid: number
  title: string
  description: string
  source: string
  target: string
  author: string
  state: 'opened' | 'closed' | 'merged'
  sha: string
  labels: string[]
  assignees: string[]
  reviewers: string[]
  /** Reviewers who have requested changes. */
  unhappy: Set<string>
  /** The author's choice for "Delete source branch". */
  deletesBranch: boolean
  /** The author's choice for "Squash commits". */
  squashes: boolean
  /** Why GitLab gives up a merge that it has accepted. */
  mergeError: string | null
  /** True if the merge request is merged automatically once its pipeline has succeeded. */
  waits: boolean
  approvedBy: Set<string>
  discussions: Discussion[]
  drafts: { id: number; author: string; note: string; position?: Part }[]
  diffBase?: string
  mergedBy?: string
  mergedAt?: string
  createdAt: string
  updatedAt: string
}
export interface Project {
  id: number
  path: string
  git: BareRepository
  requests: MergeRequest[]
  /** Names of all people with access. Without further rights, they may push to all branches but the protected `main`. */
  people: string[]
  /** Names of the people who may also push to `main` and merge into it. */
  maintainers: string[]
  /** Status of the newest pipeline. A merge doesn't require its success. */
  pipeline: 'running' | 'success'
  /** Results of all pipelines that have run for the newest commit, as GitLab lists them. */
  statuses: { id: number; pipeline_id: number; name: string; status: string; allow_failure: boolean }[]
}

/** Fields that the forge's official client uses; any other field is an error. */
const LIST = 'state scope order_by sort per_page page reviewer_username source_branch with_labels_details'
const FIELDS: Record<string, string> = {
  'GET /projects': 'membership order_by per_page page search search_namespaces',
  'GET /users': 'username',
  'GET /merge_requests': LIST,
  'POST /graphql': 'query variables',
  'GET /projects/:id/merge_requests': LIST,
  'POST /projects/:id/merge_requests': 'title description source_branch target_branch target_project_id',
  'PUT /projects/:id/merge_requests/:iid':
    'title description target_branch state_event add_labels remove_labels assignee_ids reviewer_ids',
  'PUT /projects/:id/merge_requests/:iid/merge':
    'sha squash should_remove_source_branch merge_commit_message squash_commit_message merge_when_pipeline_succeeds',
  'POST /projects/:id/merge_requests/:iid/draft_notes': 'note position in_reply_to_discussion_id commit_id',
  'POST /projects/:id/merge_requests/:iid/discussions': 'body position commit_id created_at',
  'PUT /projects/:id/merge_requests/:iid/discussions/:discussion': 'resolved',
  'POST /projects/:id/merge_requests/:iid/discussions/:discussion/notes': 'body created_at',
  'POST /projects/:id/merge_requests/:iid/notes': 'body created_at internal',
  'PUT /projects/:id/merge_requests/:iid/notes/:note': 'body',
  'POST /projects/:id/merge_requests/:iid/approve': 'sha approval_password',
}

interface Asked {
  project: Project
  mr: MergeRequest
  params: Record<string, string>
  query: URLSearchParams
  body: Part
  viewer: string
  scopes: string[]
}
type Answer = Value | [status: number, body: Value]

/** Simulates GitLab with real merges. */
export class GitLabForge extends ForgeServer {
  readonly projects: Project[] = []

  constructor(root: string) {
    super(root, 100)
  }
  addPerson(login: string): string {
    this.tokens.set(`glpat-${login}`, { login, scopes: ['api'] })
    return `glpat-${login}`
  }
  addProject(path: string, people: string[]): Project {
    const git = new BareRepository(join(this.root, `${path}.git`))
    const project: Project = {
      id: this.projects.length + 1,
      path,
      git,
      requests: [],
      people,
      maintainers: [],
      pipeline: 'success',
      statuses: [],
    }
    this.projects.push(project)
    return project
  }
  async openRequest(
    project: Project,
    wanted: Pick<MergeRequest, 'title' | 'source' | 'author'> & Partial<MergeRequest>,
  ): Promise<MergeRequest> {
    const mr: MergeRequest = {
      id: this.newId(),
      iid: project.requests.length + 1,
      description: '',
      target: 'main',
      state: 'opened',
      sha: '',
      labels: [],
      assignees: [],
      reviewers: [],
      unhappy: new Set(),
      deletesBranch: true,
      squashes: false,
      mergeError: null,
      waits: false,
      approvedBy: new Set(),
      discussions: [],
      drafts: [],
      createdAt: now(),
      updatedAt: now(),
      ...wanted,
    }
    project.requests.push(mr)
    await this.record(project, mr)
    return mr
  }

  private user(username: string): Part {
    const id = [...username].reduce((sum, letter) => sum * 31 + letter.charCodeAt(0), 7) % 100_000
    return {
      id,
      username,
      name: username,
      state: 'active',
      avatar_url: `${this.base}/avatars/${username}`,
      web_url: `${this.base}/${username}`,
    }
  }
  private login(id: Value): string | undefined {
    const people = [...this.tokens.values()].map(({ login }) => login)
    return people.find(login => this.user(login).id === id)
  }
  private async record(project: Project, mr: MergeRequest, viewer = ''): Promise<Part> {
    const { git } = project
    const target = (await git.shaOf(`refs/heads/${mr.target}`))!
    if (mr.state === 'opened') mr.sha = (await git.shaOf(`refs/heads/${mr.source}`)) ?? mr.sha
    await git.git('update-ref', `refs/merge-requests/${mr.iid}/head`, mr.sha)
    const isClean = mr.state !== 'opened' || (await git.mergedTree(target, mr.sha)) !== null
    const isDraft = /^draft:/i.test(mr.title)
    const base = mr.diffBase ?? (await git.mergeBase(target, mr.sha))
    const status = isClean ? (isDraft ? 'draft_status' : 'mergeable') : 'conflict'
    const answer = complete(RECORDED, {
      id: mr.id,
      iid: mr.iid,
      project_id: project.id,
      title: mr.title,
      description: mr.description,
      state: mr.state,
      created_at: mr.createdAt,
      updated_at: mr.updatedAt,
      target_branch: mr.target,
      source_branch: mr.source,
      source_project_id: project.id,
      target_project_id: project.id,
      author: this.user(mr.author),
      assignees: mr.assignees.map(name => this.user(name)),
      reviewers: mr.reviewers.map(name => this.user(name)),
      labels: mr.labels,
      milestone: null,
      sha: mr.sha,
      draft: isDraft,
      detailed_merge_status: mr.state === 'opened' ? status : 'not_open',
      has_conflicts: !isClean,
      web_url: `${this.base}/${project.path}/-/merge_requests/${mr.iid}`,
      references: { full: `${project.path}!${mr.iid}` },
      merged_by: mr.mergedBy ? this.user(mr.mergedBy) : null,
      merged_at: mr.mergedAt ?? null,
      closed_at: null,
      changes_count: String((await git.files(base, mr.sha)).length),
      merge_when_pipeline_succeeds: mr.waits,
      force_remove_source_branch: mr.deletesBranch,
      squash: mr.squashes,
      merge_error: mr.mergeError,
      head_pipeline: {
        id: Math.max(0, ...project.statuses.map(({ pipeline_id: id }) => id)),
        status: project.pipeline,
        project_id: project.id,
        sha: mr.sha,
      },
      diff_refs: { base_sha: base, start_sha: base, head_sha: mr.sha },
      user: { can_merge: project.maintainers.includes(viewer) },
    }) as Part
    const fault = shapeFault(RECORDED, answer)
    if (fault) this.faults.push(`Stand-in: merge request${fault}`)
    return answer
  }
  private toNote(mr: MergeRequest, note: Note): Part {
    return {
      id: note.id,
      type: note.position ? 'DiffNote' : 'DiscussionNote',
      body: note.body,
      author: this.user(note.author),
      created_at: note.createdAt,
      system: note.system,
      noteable_iid: mr.iid,
      resolvable: !!note.position,
      ...(note.position && { resolved: note.resolved, position: note.position }),
    }
  }
  private toDiscussion = (mr: MergeRequest, { id, notes }: Discussion): Part => ({
    id,
    individual_note: false,
    notes: notes.map(note => this.toNote(mr, note)),
  })
  /** A comment on an unchanged line needs its line numbers on both sides. */
  private async requirePosition({ project, mr }: Asked, position: Part): Promise<void> {
    const { head_sha: head, old_line: oldLine, new_line: newLine } = position
    const refuse = () => {
      const line_code = ["can't be blank", 'must be a valid line code']
      throw new Refusal(400, `400 Bad request - Note {:line_code=>${JSON.stringify(line_code)}}`)
    }
    for (const key of ['base_sha', 'start_sha', 'head_sha', 'position_type', 'new_path'])
      if (!position[key]) throw new Refusal(400, `position[${key}] is missing`)
    const target = (await project.git.shaOf(`refs/heads/${mr.target}`))!
    const shown = await project.git.shownLines(target, mr.sha, position.new_path as string)
    const has = (line: Value | undefined, side: 'LEFT' | 'RIGHT') =>
      typeof line === 'number' && shown.some(range => line >= range[side][0] && line <= range[side][1])
    if (head !== mr.sha || (!has(newLine, 'RIGHT') && !has(oldLine, 'LEFT'))) refuse()
    if (typeof newLine === 'number' && oldLine === undefined) {
      const blame = await project.git.moveLine(mr.sha, target, position.new_path as string, newLine)
      // The line existed before, so its old number is missing.
      if (blame !== null) refuse()
    }
  }
  private addDiscussion(mr: MergeRequest, author: string, body: string, position?: Part): Discussion {
    const id = this.newId().toString(16).padStart(40, '0')
    const note = { id: this.newId(), author, body, createdAt: now(), system: false, resolved: false }
    const discussion = { id, notes: [{ ...note, ...(position && { position }) }] }
    mr.discussions.push(discussion)
    mr.updatedAt = now()
    return discussion
  }
  private tell(mr: MergeRequest, author: string, body: string): void {
    this.addDiscussion(mr, author, body).notes[0]!.system = true
  }

  private readonly answers: Record<string, (asked: Asked) => Answer | Promise<Answer>> = {
    'GET /version': () => ({ version: '17.0.0', revision: 'stand-in' }),
    'GET /user': ({ viewer }) => this.user(viewer),
    'GET /users': ({ query }) => [this.user(query.get('username')!)],
    'GET /personal_access_tokens/self': ({ scopes }) => ({ id: 1, scopes }),
    'GET /projects': () => this.projects.map(project => this.toProject(project)),
    'GET /projects/:id': ({ project }) => this.toProject(project),
    'GET /projects/:id/labels': () => [
      { id: 1, name: 'bug', color: '#d73a4a' },
      { id: 2, name: 'ready', color: '#0e8a16' },
    ],
    'GET /projects/:id/members/all': ({ project }) => project.people.map(name => this.user(name)),
    'GET /projects/:id/repository/commits/:sha/statuses': ({ project }) =>
      project.statuses.map(status => ({ ...status, target_url: `${this.base}/jobs/${status.id}` })),
    'POST /projects/:id/jobs/:job/retry': ({ project, params }) => {
      const job = project.statuses.find(({ id }) => id === Number(params.job))!
      job.status = 'running'
      return [201, { id: job.id }]
    },
    'GET /merge_requests': asked => this.list(asked, this.projects),
    'GET /projects/:id/merge_requests': asked => this.list(asked, [asked.project]),
    'POST /projects/:id/merge_requests': async ({ project, body, viewer }) => {
      const mr = await this.openRequest(project, {
        title: body.title as string,
        description: body.description as string,
        source: body.source_branch as string,
        target: body.target_branch as string,
        author: viewer,
      })
      return [201, await this.record(project, mr)]
    },
    'GET /projects/:id/merge_requests/:iid': ({ project, mr, viewer }) => this.record(project, mr, viewer),
    'GET /projects/:id/merge_requests/:iid/reviewers': ({ mr }) =>
      mr.reviewers.map(name => ({
        user: this.user(name),
        state: mr.unhappy.has(name) ? 'requested_changes' : 'unreviewed',
      })),
    'POST /graphql': ({ body, viewer }) => {
      const { project: path, number } = body.variables as Part
      const project = this.projects.find(one => one.path === path)
      const mr = project?.requests.find(({ iid }) => String(iid) === number)
      const isDeveloper = project?.people.includes(viewer) ?? false
      const userPermissions = {
        pushToSourceBranch: isDeveloper,
        removeSourceBranch: isDeveloper,
        updateMergeRequest: isDeveloper || mr?.author === viewer,
      }
      return { data: { project: { mergeRequest: { userPermissions } } } }
    },
    'PUT /projects/:id/merge_requests/:iid': async ({ project, mr, body, viewer }) => {
      const words = (value: Value | undefined) => (value as string | undefined)?.split(',') ?? []
      // Without a paid plan, GitLab keeps only the first person.
      const people = (value: Value | undefined) =>
        (value as Value[]).flatMap(id => (id === 0 ? [] : (this.login(id) ?? []))).slice(0, 1)
      if (body.title && body.title !== mr.title)
        this.tell(mr, viewer, `changed title from **${mr.title}** to **${body.title as string}**`)
      mr.title = (body.title as string) ?? mr.title
      mr.description = (body.description as string) ?? mr.description
      mr.target = (body.target_branch as string) ?? mr.target
      const gone = words(body.remove_labels)
      mr.labels = [...mr.labels.filter(label => !gone.includes(label)), ...words(body.add_labels)]
      if (body.assignee_ids) mr.assignees = people(body.assignee_ids)
      if (body.reviewer_ids) mr.reviewers = people(body.reviewer_ids)
      if (body.state_event) {
        mr.state = body.state_event === 'close' ? 'closed' : 'opened'
        this.tell(mr, viewer, body.state_event === 'close' ? 'closed' : 'reopened')
      }
      mr.updatedAt = now()
      return await this.record(project, mr)
    },
    'GET /projects/:id/merge_requests/:iid/approvals': ({ mr }) => ({
      approved: true,
      approved_by: [...mr.approvedBy].map(name => ({ user: this.user(name) })),
    }),
    'GET /projects/:id/merge_requests/:iid/commits': async ({ project, mr }) => {
      const base = mr.diffBase ?? (await project.git.mergeBase(mr.target, mr.sha))
      const log = await project.git.git('log', '--format=%H%x00%s%x00%an%x00%cI', `${base}..${mr.sha}`)
      return log
        .split('\n')
        .filter(Boolean)
        .map(line => {
          const [id = '', title = '', name = '', date = ''] = line.split('\0')
          return { id, title, author_name: name, committed_date: date, web_url: `${this.base}/c/${id}` }
        })
    },
    'GET /projects/:id/merge_requests/:iid/resource_label_events': () => [],
    'GET /projects/:id/merge_requests/:iid/notes': ({ mr, query }) => {
      const notes = mr.discussions.flatMap(({ notes: all }) => all).map(note => this.toNote(mr, note))
      return query.get('sort') === 'desc' ? notes.toReversed() : notes
    },
    'POST /projects/:id/merge_requests/:iid/notes': ({ mr, body, viewer }) => {
      const text = body.body as string
      if (text !== '/request_changes')
        return [201, this.toNote(mr, this.addDiscussion(mr, viewer, text).notes[0]!)]
      const summary = (said: string): Answer => [202, { commands_changes: {}, summary: [said] }]
      if (!mr.reviewers.includes(viewer)) return summary('Could not apply request_changes command.')
      mr.unhappy.add(viewer)
      this.tell(mr, viewer, 'requested changes')
      return summary('Changes requested to the current merge request.')
    },
    'PUT /projects/:id/merge_requests/:iid/notes/:note': ({ mr, params, body }) => {
      const note = mr.discussions.flatMap(({ notes }) => notes).find(({ id }) => id === Number(params.note))!
      note.body = body.body as string
      return this.toNote(mr, note)
    },
    'DELETE /projects/:id/merge_requests/:iid/notes/:note': ({ mr, params }) => {
      for (const discussion of mr.discussions)
        discussion.notes = discussion.notes.filter(({ id }) => id !== Number(params.note))
      mr.discussions = mr.discussions.filter(({ notes }) => notes.length)
      return [204, null]
    },
    'GET /projects/:id/merge_requests/:iid/discussions': ({ mr }) =>
      mr.discussions.map(discussion => this.toDiscussion(mr, discussion)),
    'POST /projects/:id/merge_requests/:iid/discussions': async asked => {
      const { mr, body, viewer } = asked
      const position = body.position as Part | undefined
      if (position) await this.requirePosition(asked, position)
      return [201, this.toDiscussion(mr, this.addDiscussion(mr, viewer, body.body as string, position))]
    },
    'PUT /projects/:id/merge_requests/:iid/discussions/:discussion': ({ mr, params, body }) => {
      const found = mr.discussions.find(({ id }) => id === params.discussion)!
      for (const note of found.notes) note.resolved = body.resolved as boolean
      return this.toDiscussion(mr, found)
    },
    'POST /projects/:id/merge_requests/:iid/discussions/:discussion/notes': ({
      mr,
      params,
      body,
      viewer,
    }) => {
      const { notes } = mr.discussions.find(({ id }) => id === params.discussion)!
      const { position } = notes[0]!
      const text = body.body as string
      const note = { author: viewer, body: text, createdAt: now(), system: false, resolved: false, position }
      notes.push({ id: this.newId(), ...note })
      return [201, this.toNote(mr, notes.at(-1)!)]
    },
    // Nobody sees or publishes the drafts of others.
    'GET /projects/:id/merge_requests/:iid/draft_notes': ({ mr, viewer }) =>
      mr.drafts
        .filter(({ author }) => author === viewer)
        .map(({ id, note, position = null }) => ({ id, note, position })),
    'POST /projects/:id/merge_requests/:iid/draft_notes': async asked => {
      const { mr, body, viewer } = asked
      const position = body.position as Part | undefined
      if (position) await this.requirePosition(asked, position)
      const draft = { id: this.newId(), author: viewer, note: body.note as string }
      mr.drafts.push({ ...draft, position })
      return [201, draft]
    },
    'DELETE /projects/:id/merge_requests/:iid/draft_notes/:draft': ({ mr, params }) => {
      mr.drafts = mr.drafts.filter(({ id }) => id !== Number(params.draft))
      return [204, null]
    },
    'POST /projects/:id/merge_requests/:iid/draft_notes/bulk_publish': ({ mr, viewer }) => {
      for (const { author, note, position } of mr.drafts)
        if (author === viewer) this.addDiscussion(mr, viewer, note, position)
      mr.drafts = mr.drafts.filter(({ author }) => author !== viewer)
      return [204, null]
    },
    'PUT /projects/:id/merge_requests/:iid/draft_notes/:draft/publish': ({ mr, params, viewer }) => {
      const [draft] = mr.drafts.splice(
        mr.drafts.findIndex(({ id }) => id === Number(params.draft)),
        1,
      )
      this.addDiscussion(mr, viewer, draft!.note, draft!.position)
      return [204, null]
    },
    'POST /projects/:id/merge_requests/:iid/approve': ({ mr, viewer, body }) => {
      if (body.sha && body.sha !== mr.sha) throw new Refusal(409, 'SHA does not match HEAD of source branch')
      // GitLab sends this response to a second approval.
      if (mr.approvedBy.has(viewer)) throw new Refusal(401, '401 Unauthorized')
      mr.approvedBy.add(viewer)
      this.tell(mr, viewer, 'approved this merge request')
      return [201, { id: mr.id, iid: mr.iid, approved: true }]
    },
    'PUT /projects/:id/merge_requests/:iid/merge': async ({ project, mr, body, viewer }) => {
      await this.record(project, mr)
      // GitLab sends this response to people who may not push to the target branch.
      if (!project.maintainers.includes(viewer)) throw new Refusal(401, '401 Unauthorized')
      if (body.merge_when_pipeline_succeeds && project.pipeline === 'running') {
        mr.waits = true
        return await this.record(project, mr, viewer)
      }
      if (mr.state !== 'opened' || /^draft:/i.test(mr.title)) throw new Refusal(405, '405 Method Not Allowed')
      if (body.sha && body.sha !== mr.sha) throw new Refusal(409, 'SHA does not match HEAD of source branch')
      if (mr.mergeError) return await this.record(project, mr, viewer)
      mr.diffBase = await project.git.mergeBase(mr.target, mr.sha)
      const usual = `Merge branch '${mr.source}' into '${mr.target}'`
      const message = (body.squash_commit_message ?? body.merge_commit_message ?? usual) as string
      const method = body.squash ? 'squash' : 'merge'
      if (!(await project.git.merge(mr.target, mr.sha, method, message)))
        throw new Refusal(422, 'Branch cannot be merged')
      Object.assign(mr, { state: 'merged', mergedBy: viewer, mergedAt: now(), updatedAt: now() })
      this.tell(mr, viewer, 'merged')
      if (body.should_remove_source_branch)
        await project.git.git('update-ref', '-d', `refs/heads/${mr.source}`)
      return await this.record(project, mr, viewer)
    },
    'POST /projects/:id/merge_requests/:iid/cancel_merge_when_pipeline_succeeds': ({ mr }) => {
      mr.waits = false
      return [201, { status: 'success' }]
    },
  }
  private toProject({ id, path }: Project): Part {
    return {
      id,
      name: path.split('/').at(-1)!,
      path_with_namespace: path,
      web_url: `${this.base}/${path}`,
      http_url_to_repo: `${this.base}/${path}.git`,
      default_branch: 'main',
      visibility: 'private',
      merge_method: 'merge',
      squash_option: 'default_off',
      remove_source_branch_after_merge: true,
      // GitLab leaves these empty for members of an invited group.
      permissions: { project_access: null, group_access: null },
    }
  }
  private async list({ query, viewer }: Asked, projects: Project[]): Promise<Value> {
    const is = (name: string, value: string) => !query.get(name) || query.get(name) === value
    const found = projects.flatMap(project =>
      project.requests
        .filter(
          mr =>
            is('state', mr.state) &&
            is('source_branch', mr.source) &&
            (query.get('scope') !== 'created_by_me' || mr.author === viewer) &&
            (query.get('scope') !== 'assigned_to_me' || mr.assignees.includes(viewer)) &&
            (!query.get('reviewer_username') || mr.reviewers.includes(query.get('reviewer_username')!)),
        )
        .map(mr => this.record(project, mr)),
    )
    return (await Promise.all(found)).toReversed()
  }

  protected override refusePush(fullName: string, viewer: string): string | null {
    const isDeveloper = this.projects.find(({ path }) => path === fullName)?.people.includes(viewer)
    return isDeveloper ? null : 'You are not allowed to push code to this project.'
  }
  protected override isPrivate(): boolean {
    return true
  }
  protected answer = async ({ method, url, text, token, viewer, response }: Call): Promise<void> => {
    const path = url.pathname.replace(/^\/api(\/v4)?/, '')
    const send = (status: number, body: Value) => {
      this.log.push(`${method} ${path} ${status}`)
      response.writeHead(status, { 'Content-Type': 'application/json' })
      response.end(status === 204 ? '' : JSON.stringify(body))
    }
    if (!viewer) return send(401, { message: '401 Unauthorized' })
    if (method === 'POST' && /^\/projects\/[^/]+\/uploads$/.test(path)) {
      const name = /name="file"; filename="([^"]+)"/.exec(text)?.[1]
      if (!name) return send(400, { message: 'file is missing' })
      const address = `/uploads/${hash(text)}/${name}`
      return send(201, { url: address, alt: name, markdown: `![${name}](${address})` })
    }
    for (const [name, answer] of Object.entries(this.answers)) {
      const [wanted, pattern = ''] = name.split(' ')
      const match = new RegExp(`^${pattern.replaceAll(/:(\w+)/g, '(?<$1>[^/]+)')}$`).exec(path)
      if (wanted !== method || !match) continue
      const params = Object.fromEntries(
        Object.entries(match.groups ?? {}).map(([key, value]) => [key, decodeURIComponent(value)]),
      )
      const body = text ? (JSON.parse(text) as Part) : {}
      const known = new Set(['per_page', 'page', 'sort', ...(FIELDS[name]?.split(' ') ?? [])])
      const odd = [...url.searchParams.keys(), ...Object.keys(body)].find(key => !known.has(key))
      if (odd) this.faults.push(`${name}: unknown field ${odd}`)
      const project = this.projects.find(({ id, path: own }) => String(id) === params.id || own === params.id)
      const mr = project?.requests.find(({ iid }) => String(iid) === params.iid)
      if ((params.id && !project) || (params.iid && !mr)) return send(404, { message: '404 Not found' })
      try {
        const { scopes } = this.tokens.get(token!)!
        const asked = { project: project!, mr: mr!, params, query: url.searchParams, body, viewer, scopes }
        const result = await answer(asked)
        const isMade = Array.isArray(result) && typeof result[0] === 'number'
        return isMade ? send(result[0] as number, result[1]!) : send(200, result)
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        return send(error.status, { message: error.message })
      }
    }
    this.faults.push(`GitLab has no ${method} ${path} that is played here`)
    send(404, { error: '404 Not Found' })
  }
}

const hash = (text: string) => createHash('md5').update(text).digest('hex')
