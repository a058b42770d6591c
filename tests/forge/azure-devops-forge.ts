import { join } from 'node:path'
import { ApiDescription, type Json } from './check-api.ts'
import { type Call, ForgeServer, now, Refusal } from './forge-server.ts'
import { BareRepository, type MergeMethod } from './git-server.ts'

type Body = Record<string, Json | undefined>
interface Comment extends Body {
  id: number
  isDeleted: boolean
}
interface Thread extends Body {
  id: number
  comments: Comment[]
}
export interface AzurePull {
  id: number
  title: string
  description: string
  head: string
  base: string
  author: string
  status: 'active' | 'abandoned' | 'completed'
  isDraft: boolean
  sha: string
  baseSha: string
  /** Votes by person. */
  reviewers: Map<string, number>
  threads: Thread[]
  /** Head commit of each push. */
  iterations: string[]
  autoCompleteBy?: string
  /** The requested merge, which is done after the response. */
  completion?: { by: string; options: Body }
}
interface Asked {
  pull: AzurePull
  params: Record<string, string>
  query: URLSearchParams
  body: Body
  viewer: string
}
const METHODS: Record<string, MergeMethod> = { noFastForward: 'merge', squash: 'squash', rebase: 'rebase' }
const REPO = '/{org}/{project}/_apis/git/repositories/{repo}'
const PULL = `${REPO}/pullRequests/{number}`
const policy = (id: string, settings: Body) => ({
  id: 1,
  isBlocking: true,
  isEnabled: true,
  type: { id },
  settings,
})

/** Simulates Azure DevOps with one repository. Requests and responses are checked against its published types. */
export class AzureDevOpsForge extends ForgeServer {
  private readonly api = new ApiDescription(
    join(import.meta.dirname, 'descriptions', 'azure-devops-api.json'),
  )
  readonly git: BareRepository
  readonly pulls: AzurePull[] = []
  /** State of the build that the branch policy requires. */
  build: 'approved' | 'rejected' | 'queued' = 'approved'
  readonly fullName: string

  constructor(
    root: string,
    readonly place: { org: string; project: string; repo: string },
    readonly people: readonly string[],
  ) {
    super(root, 100)
    const { org, project, repo } = place
    this.fullName = `${org}/${project}/${repo}`
    this.git = new BareRepository(join(root, org, project, '_git', `${repo}.git`))
    for (const login of people) this.tokens.set(`token-of-${login}`, { login, scopes: [] })
  }
  async openPull(
    wanted: Pick<AzurePull, 'title' | 'head' | 'author'> & Partial<AzurePull>,
  ): Promise<AzurePull> {
    const pull: AzurePull = {
      id: this.pulls.length + 1,
      description: '',
      base: 'main',
      status: 'active',
      isDraft: false,
      sha: '',
      baseSha: '',
      reviewers: new Map(),
      threads: [],
      iterations: [],
      ...wanted,
    }
    this.pulls.push(pull)
    await this.record(pull)
    return pull
  }

  private person = (login: string) => ({
    id: `id-of-${login}`,
    displayName: `${login} the Great`,
    uniqueName: `${login}@example.test`,
    imageUrl: `${this.base}/_api/_common/identityImage?id=id-of-${login}`,
  })
  private loginOf = (id: string) => id.replace('id-of-', '')
  private repository() {
    const { project, repo } = this.place
    return {
      id: 'repo-1',
      name: repo,
      project: { id: 'project-1', name: project, visibility: 'private', lastUpdateTime: now() },
      defaultBranch: 'refs/heads/main',
      isDisabled: false,
    }
  }
  private async record(pull: AzurePull): Promise<Body> {
    if (pull.completion) await this.complete(pull, pull.completion)
    if (pull.status === 'active') {
      pull.sha = (await this.git.shaOf(`refs/heads/${pull.head}`)) ?? pull.sha
      pull.baseSha = (await this.git.shaOf(`refs/heads/${pull.base}`))!
      if (pull.iterations.at(-1) !== pull.sha) pull.iterations.push(pull.sha)
    }
    const isClean = await this.git.mergedTree(pull.baseSha, pull.sha)
    if (isClean && pull.status === 'active') {
      const args = ['commit-tree', isClean, '-p', pull.baseSha, '-p', pull.sha, '-m', 'Merge']
      await this.git.git('update-ref', `refs/pull/${pull.id}/merge`, await this.git.git(...args))
    }
    return {
      pullRequestId: pull.id,
      title: pull.title,
      description: pull.description,
      status: pull.status,
      isDraft: pull.isDraft,
      createdBy: this.person(pull.author),
      creationDate: '2026-01-01T00:00:00.1234567Z',
      ...(pull.status !== 'active' && { closedDate: now(), closedBy: this.person('bob') }),
      sourceRefName: `refs/heads/${pull.head}`,
      targetRefName: `refs/heads/${pull.base}`,
      mergeStatus: isClean ? 'succeeded' : 'conflicts',
      lastMergeSourceCommit: { commitId: pull.sha },
      lastMergeTargetCommit: { commitId: pull.baseSha },
      reviewers: [...pull.reviewers].map(([login, vote]) => ({ ...this.person(login), vote })),
      repository: this.repository(),
      ...(pull.autoCompleteBy && { autoCompleteSetBy: this.person(pull.autoCompleteBy) }),
    }
  }
  private async complete(pull: AzurePull, { by, options }: { by: string; options: Body }): Promise<void> {
    pull.completion = undefined
    const method = METHODS[options.mergeStrategy as string]!
    await this.git.merge(pull.base, pull.sha, method, (options.mergeCommitMessage as string) ?? 'Merged')
    if (options.deleteSourceBranch) await this.git.git('update-ref', '-d', `refs/heads/${pull.head}`)
    pull.status = 'completed'
    this.tell(pull, by, { CodeReviewThreadType: 'StatusUpdate', CodeReviewStatus: 'Completed' })
  }
  /** Adds an event to the pull request. This forge stores its own events as threads, too. */
  private tell(pull: AzurePull, login: string, properties: Record<string, string>): void {
    const named = Object.entries(properties).map(([key, $value]) => [key, { $type: 'System.String', $value }])
    const comment = { content: 'It happened.', commentType: 'system' }
    this.addThread(pull, login, { comments: [comment], properties: Object.fromEntries(named) })
  }
  private toComment = (id: number, login: string, body: Body): Comment => ({
    ...body,
    id,
    author: this.person(login),
    publishedDate: now(),
    isDeleted: false,
  })
  private addThread(pull: AzurePull, login: string, body: Body): Thread {
    const comments = (body.comments as Body[]).map((comment, i) => this.toComment(i + 1, login, comment))
    const thread = { ...body, id: this.newId(), comments, publishedDate: now(), lastUpdatedDate: now() }
    pull.threads.push(thread)
    return thread
  }
  private findThread({ pull, params }: Asked): Thread {
    const thread = pull.threads.find(({ id }) => String(id) === params.thread)
    if (!thread) throw new Refusal(404, 'The comment thread was not found.')
    return thread
  }
  private findComment(asked: Asked): Comment {
    return this.findThread(asked).comments.find(({ id }) => String(id) === asked.params.comment)!
  }

  private async update({ pull, body, viewer }: Asked): Promise<unknown> {
    const { status, targetRefName, autoCompleteSetBy, lastMergeSourceCommit, completionOptions, ...plain } =
      body
    if (targetRefName && Object.keys(body).length > 1)
      throw new Refusal(400, 'The target can only be changed alone.')
    if (status === 'completed') {
      if ((lastMergeSourceCommit as Body | undefined)?.commitId !== pull.sha)
        throw new Refusal(409, 'TF401192: The source branch has been modified since the last merge attempt.')
      if (this.build !== 'approved') throw new Refusal(403, 'TF402455: A policy requires a successful build.')
      const answer = await this.record(pull)
      pull.completion = { by: viewer, options: completionOptions as Body }
      return { ...answer, mergeStatus: 'queued' }
    }
    if (typeof targetRefName === 'string') pull.base = targetRefName.replace('refs/heads/', '')
    if (status) pull.status = status as AzurePull['status']
    if (autoCompleteSetBy) {
      const { id } = autoCompleteSetBy as { id: string }
      pull.autoCompleteBy = id.startsWith('0000') ? undefined : this.loginOf(id)
    }
    Object.assign(pull, plain)
    return await this.record(pull)
  }

  private readonly answers: Record<string, (asked: Asked) => unknown> = {
    'GET /{org}/_apis/connectionData': ({ viewer }) => ({
      authenticatedUser: {
        id: `id-of-${viewer}`,
        providerDisplayName: `${viewer} the Great`,
        properties: { Account: { $type: 'System.String', $value: `${viewer}@example.test` } },
      },
    }),
    'GET /{org}/_apis/git/repositories': () => ({ value: [this.repository()] }),
    'GET /{org}/_apis/projects/{id}': () => ({ id: 'project-1', defaultTeam: { id: 'team-1' } }),
    'GET /{org}/_apis/projects/{id}/teams/{team}/members': () => ({
      value: this.people.map(login => ({ identity: this.person(login) })),
    }),
    [`GET ${REPO}`]: () => this.repository(),
    [`GET ${REPO}/commits/{sha}/statuses`]: () => ({
      value: [
        { id: 1, state: 'pending', context: { genre: 'lint', name: 'words' } },
        { id: 2, state: 'succeeded', context: { genre: 'lint', name: 'words' } },
      ],
    }),
    [`GET ${REPO}/pullrequests`]: async ({ query }) => {
      const status = query.get('searchCriteria.status')
      const branch = query.get('searchCriteria.sourceRefName')
      const found = this.pulls.filter(
        pull =>
          (status === 'all' || pull.status === status) && (!branch || branch === `refs/heads/${pull.head}`),
      )
      const skip = Number(query.get('$skip') ?? 0)
      const page = found.slice(skip, skip + Number(query.get('$top') ?? 101))
      return { value: await Promise.all(page.map(pull => this.record(pull))) }
    },
    [`POST ${REPO}/pullrequests`]: async ({ body, viewer }) => {
      const { title, description, isDraft, sourceRefName, targetRefName } = body as Record<string, string>
      const [head, base] = [sourceRefName!, targetRefName!].map(ref => ref.replace('refs/heads/', ''))
      const wanted = { title: title!, description, isDraft: !!isDraft, head: head!, base, author: viewer }
      return this.record(await this.openPull(wanted))
    },
    [`GET ${PULL}`]: ({ pull }) => this.record(pull),
    [`PATCH ${PULL}`]: asked => this.update(asked),
    [`GET ${PULL}/commits`]: async ({ pull }) => {
      const log = await this.git.git('log', '--format=%H%x00%s%x00%aI', `${pull.baseSha}..${pull.sha}`)
      const lines = log.split('\n').filter(Boolean)
      const commits = lines.map(line => line.split('\0'))
      return { value: commits.map(([commitId, comment, date]) => ({ commitId, comment, author: { date } })) }
    },
    [`GET ${PULL}/iterations`]: ({ pull }) => ({
      value: pull.iterations.map((commitId, i) => ({ id: i + 1, sourceRefCommit: { commitId } })),
    }),
    [`GET ${PULL}/iterations/{iteration}/changes`]: async ({ pull, params }) => {
      const files = await this.git.files(pull.baseSha, pull.iterations[Number(params.iteration) - 1]!)
      return {
        changeEntries: files.map(({ path }, i) => ({ changeTrackingId: i + 1, item: { path: `/${path}` } })),
      }
    },
    [`PUT ${PULL}/reviewers/{reviewer}`]: ({ pull, params, body, viewer }) => {
      const login = this.loginOf(params.reviewer!)
      if (body.vote && login !== viewer) throw new Refusal(403, 'Nobody votes for others.')
      pull.reviewers.set(login, body.vote as number)
      if (body.vote)
        this.tell(pull, login, {
          CodeReviewThreadType: 'VoteUpdate',
          CodeReviewVoteResult: `${body.vote as number}`,
        })
      return { ...this.person(login), vote: body.vote }
    },
    [`DELETE ${PULL}/reviewers/{reviewer}`]: ({ pull, params }) => {
      pull.reviewers.delete(this.loginOf(params.reviewer!))
    },
    [`GET ${PULL}/threads`]: ({ pull }) => ({ value: pull.threads }),
    [`POST ${PULL}/threads`]: ({ pull, body, viewer }) => this.addThread(pull, viewer, body),
    [`PATCH ${PULL}/threads/{thread}`]: asked =>
      Object.assign(this.findThread(asked), asked.body, { lastUpdatedDate: now() }),
    [`POST ${PULL}/threads/{thread}/comments`]: asked => {
      const { comments } = this.findThread(asked)
      comments.push(this.toComment(comments.length + 1, asked.viewer, asked.body))
      return comments.at(-1)
    },
    [`PATCH ${PULL}/threads/{thread}/comments/{comment}`]: asked =>
      Object.assign(this.findComment(asked), asked.body),
    [`DELETE ${PULL}/threads/{thread}/comments/{comment}`]: asked => {
      this.findComment(asked).isDeleted = true
    },
    'GET /{org}/{project}/_apis/policy/evaluations': () => ({
      value: [
        {
          evaluationId: 'build-1',
          status: this.build,
          context: { buildId: 7 },
          configuration: policy('0609b952-1397-4640-95ec-e00a01b2c241', { displayName: 'Build' }),
        },
        {
          evaluationId: 'merge-1',
          status: 'approved',
          configuration: policy('fa4e907d-c16b-4a4c-9dfa-4916e5d171ab', {
            allowNoFastForward: true,
            allowSquash: true,
            allowRebase: false,
          }),
        },
      ],
    }),
    'PATCH /{org}/{project}/_apis/policy/evaluations/{evaluation}': () => {
      this.build = 'queued'
      return { evaluationId: 'build-1', status: 'queued' }
    },
  }

  protected async answer({ method, url, text, token, viewer, response }: Call): Promise<void> {
    const path = url.pathname
    const send = (status: number, body?: unknown) => {
      this.log.push(`${method} ${path} ${status}`)
      response.writeHead(status, { 'Content-Type': 'application/json' })
      response.end(body === undefined ? '' : JSON.stringify(body))
    }
    if (!viewer && token?.startsWith('expired')) {
      response.writeHead(203, { 'Content-Type': 'text/html' }).end('<html>Sign in to your account</html>')
      return
    }
    // Any token can read its owner, but reading code needs another scope.
    const isBlind = this.tokens.get(token!)?.scopes.includes('profile') && path.includes('/_apis/git/')
    if (!viewer || isBlind) return send(401)
    const route = this.api.find(method, path)
    const answer = route && this.answers[`${method} ${route.path}`]
    if (!answer) {
      this.faults.push(`Azure DevOps has no ${method} ${path}, or it isn't played here`)
      return send(404, { message: 'Not found' })
    }
    if (!url.searchParams.has('api-version')) this.faults.push(`${method} ${path}: names no version`)
    const body = text ? (JSON.parse(text) as Body) : undefined
    const fault = this.api.requestFault(route, url.searchParams, body)
    if (fault) this.faults.push(fault)
    const { org, project, number } = route.params
    const pull = this.pulls.find(({ id }) => String(id) === number)
    if (org !== this.place.org || (project && project !== this.place.project) || (number && !pull))
      return send(404, { message: 'TF401180: The requested pull request was not found.' })
    try {
      const asked = { pull: pull!, params: route.params, query: url.searchParams, body: body ?? {}, viewer }
      const told = await answer(asked)
      const odd = this.api.answerFault(route, 200, told && JSON.parse(JSON.stringify(told)))
      if (odd) this.faults.push(`Stand-in: ${odd}`)
      send(200, told)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      send(error.status, { $id: '1', message: error.message, typeKey: 'Refusal' })
    }
  }
}
