import { join } from 'node:path'
import { type Call, ForgeServer, now, Refusal } from './forge-server.ts'
import { BareRepository, type MergeMethod } from './git-server.ts'

type Body = Record<string, unknown>
interface Comment {
  id: number
  author: string
  raw: string
  inline?: Body
  parent?: { id: number }
  resolved: boolean
  createdOn: string
  pending?: boolean
}
export interface BitbucketPull {
  id: number
  title: string
  description: string
  head: string
  base: string
  author: string
  state: 'OPEN' | 'MERGED' | 'DECLINED'
  draft: boolean
  sha: string
  baseSha: string
  reviewers: string[]
  states: Map<string, string>
  comments: Comment[]
  updatedOn: string
}
const METHODS: Record<string, MergeMethod> = {
  merge_commit: 'merge',
  squash: 'squash',
  rebase_fast_forward: 'rebase',
}
/** Fields that the forge's official client uses; any other field is an error. */
const KNOWN = new Set(
  'title description source destination draft reviewers type message close_source_branch merge_strategy content inline parent state sort fields pagelen q role'.split(
    ' ',
  ),
)

/** Scopes with the names from before API tokens. Each includes the right to read. */
const SCOPES = 'account, pullrequest:write, repository:write'

/** Simulates Bitbucket with one repository. It returns shortened commit ids, and has no refs for pull requests. */
export class BitbucketForge extends ForgeServer {
  readonly git: BareRepository
  readonly pulls: BitbucketPull[] = []

  /** While set, a merge is only begun, and this is told of its state. */
  mergeTask: object | undefined

  constructor(
    root: string,
    readonly fullName: string,
    readonly people: readonly string[],
  ) {
    super(root, 100)
    this.git = new BareRepository(join(root, `${fullName}.git`))
    for (const login of people) this.tokens.set(`token-of-${login}`, { login, scopes: [] })
  }
  async openPull(wanted: Pick<BitbucketPull, 'title' | 'head' | 'author'> & Partial<BitbucketPull>) {
    const pull: BitbucketPull = {
      id: this.pulls.length + 1,
      description: '',
      base: 'main',
      state: 'OPEN',
      draft: false,
      sha: '',
      baseSha: '',
      reviewers: [],
      states: new Map(),
      comments: [],
      updatedOn: now(),
      ...wanted,
    }
    this.pulls.push(pull)
    await this.record(pull)
    return pull
  }

  private account = (nickname: string) => ({
    uuid: `{${nickname}}`,
    nickname,
    display_name: `${nickname} the Great`,
    links: { avatar: { href: `${this.base}/avatars/${nickname}` } },
  })
  private async record(pull: BitbucketPull): Promise<Body> {
    if (pull.state === 'OPEN') {
      pull.sha = (await this.git.shaOf(`refs/heads/${pull.head}`)) ?? pull.sha
      pull.baseSha = (await this.git.shaOf(`refs/heads/${pull.base}`))!
    }
    const end = (name: string, hash: string) => ({
      branch: { name, merge_strategies: Object.keys(METHODS), default_merge_strategy: 'squash' },
      commit: { hash: hash.slice(0, 12) },
      repository: { full_name: this.fullName },
    })
    return {
      id: pull.id,
      title: pull.title,
      description: pull.description,
      state: pull.state,
      draft: pull.draft,
      author: this.account(pull.author),
      reviewers: pull.reviewers.map(this.account),
      participants: [...pull.states].map(([login, state]) => ({ user: this.account(login), state })),
      source: end(pull.head, pull.sha),
      destination: end(pull.base, pull.baseSha),
      comment_count: pull.comments.length,
      created_on: '2026-01-01T00:00:00.000000+00:00',
      updated_on: pull.updatedOn,
      links: { html: { href: `${this.base}/${this.fullName}/pull-requests/${pull.id}` } },
    }
  }
  private toComment = ({
    id,
    author,
    raw,
    inline,
    parent,
    resolved,
    createdOn,
    pending = false,
  }: Comment): Body => ({
    id,
    pending,
    content: { raw },
    user: this.account(author),
    created_on: createdOn,
    ...(inline && { inline }),
    ...(parent && { parent }),
    resolution: resolved ? { type: 'comment_resolution' } : null,
  })

  private async comment(pull: BitbucketPull, author: string, body: Body): Promise<Body> {
    const inline = body.inline as { path: string; to?: number; from?: number } | undefined
    if (inline) {
      const shown = await this.git.shownLines(pull.baseSha, pull.sha, inline.path)
      const side = inline.to ? 'RIGHT' : 'LEFT'
      const line = (inline.to ?? inline.from)!
      if (!shown.some(range => line >= range[side][0] && line <= range[side][1]))
        throw new Refusal(400, 'Bad request')
    }
    const { raw } = body.content as { raw: string }
    const parent = body.parent as { id: number } | undefined
    const comment = { id: this.newId(), author, raw, inline, parent, resolved: false, createdOn: now() }
    pull.comments.push(comment)
    return this.toComment(comment)
  }
  private async merge(pull: BitbucketPull, login: string, body: Body): Promise<Body> {
    if (!(await this.git.mergedTree(pull.baseSha, pull.sha)))
      throw new Refusal(409, 'You can’t merge until you resolve all merge conflicts.')
    const method = METHODS[body.merge_strategy as string]!
    await this.git.merge(pull.base, pull.sha, method, (body.message as string) ?? 'Merged')
    Object.assign(pull, { state: 'MERGED', updatedOn: now() })
    if (body.close_source_branch) await this.git.git('update-ref', '-d', `refs/heads/${pull.head}`)
    return { ...(await this.record(pull)), closed_by: this.account(login) }
  }

  private async answerPull(pull: BitbucketPull, rest: string, login: string, body: Body) {
    const [, id, verb] = /comments\/(\d+)(\/resolve)?$/.exec(rest) ?? []
    const comment = pull.comments.find(known => known.id === Number(id))
    if (comment && verb) comment.resolved = rest.startsWith('POST')
    switch (comment ? rest.replace(/\d+/, '{id}') : rest) {
      case 'GET ':
        return await this.record(pull)
      case 'PUT ': {
        const { reviewers = [], ...others } = body
        if (!body.title) throw new Refusal(400, 'title: required key not provided')
        const logins = (reviewers as { uuid: string }[]).map(({ uuid }) => uuid.slice(1, -1))
        Object.assign(pull, others, { reviewers: logins })
        return await this.record(pull)
      }
      case 'POST /decline':
        pull.state = 'DECLINED'
        return await this.record(pull)
      case 'POST /approve':
      case 'POST /request-changes': {
        const state = rest.endsWith('approve') ? 'approved' : 'changes_requested'
        if (pull.states.get(login) === state) throw new Refusal(409, 'You already did this.')
        pull.states.set(login, state)
        return {}
      }
      case 'POST /merge':
        return await this.merge(pull, login, body)
      case 'GET /statuses':
        return { values: [{ key: 'test', state: 'SUCCESSFUL' }] }
      case 'GET /commits': {
        const log = await this.git.git('log', '--format=%H%x00%s%x00%aI', `${pull.baseSha}..${pull.sha}`)
        const lines = log.split('\n').filter(Boolean)
        const commits = lines.map(line => line.split('\0'))
        return { values: commits.map(([hash, message, date]) => ({ hash, message, date })) }
      }
      case 'GET /activity':
        return {
          values: [
            ...[...pull.states].map(([login, state]) => ({
              [state === 'approved' ? 'approval' : state]: { date: now(), user: this.account(login) },
            })),
            ...pull.comments.map(known => ({ comment: this.toComment(known) })),
          ],
        }
      case 'GET /comments':
        return { values: pull.comments.map(this.toComment) }
      case 'POST /comments':
        return await this.comment(pull, login, body)
      case 'DELETE /comments/{id}':
        pull.comments = pull.comments.filter(known => known !== comment)
        return {}
      case 'POST /comments/{id}/resolve':
      case 'DELETE /comments/{id}/resolve':
        return {}
      default:
        return undefined
    }
  }

  protected async answer({ method, url, text, viewer, response }: Call): Promise<void> {
    const send = (status: number, body: unknown) => {
      const headers = { 'Content-Type': 'application/json', 'X-OAuth-Scopes': SCOPES }
      response.writeHead(status, headers).end(JSON.stringify(body))
    }
    if (!viewer) return send(401, { type: 'error', error: { message: 'Token is invalid' } })
    const path = url.pathname.replace(/^\/2\.0/, '')
    const body = text ? (JSON.parse(text) as Body) : {}
    const odd = [...url.searchParams.keys(), ...Object.keys(body)].find(key => !KNOWN.has(key))
    if (odd) this.faults.push(`${method} ${path}: unknown field ${odd}`)
    if (path === '/user') return send(200, this.account(viewer))
    const repo = `/repositories/${this.fullName}`
    const slug = this.fullName.split('/')[0]!
    if (path === '/user/workspaces') return send(200, { values: [{ workspace: { slug } }] })
    if (path === '/repositories') return send(410, { type: 'error', error: { message: 'Gone' } })
    if (path === `/repositories/${slug}`)
      return send(200, { values: [{ uuid: '{app}', full_name: this.fullName, is_private: true }] })
    if (path === `${repo}/effective-default-reviewers`)
      return send(200, { values: this.people.map(login => ({ user: this.account(login) })) })
    if (path === `${repo}/pullrequests` && method === 'GET') {
      const open = this.pulls.filter(({ state }) => state === 'OPEN')
      return send(200, { values: await Promise.all(open.map(pull => this.record(pull))) })
    }
    if (path.startsWith(`${repo}/commit/`) && path.endsWith('/statuses'))
      return send(200, { values: [{ key: 'test', state: 'SUCCESSFUL' }] })
    const [, id, rest = ''] = /\/pullrequests\/(\d+)(.*)$/.exec(path) ?? []
    const pull = this.pulls.find(known => known.id === Number(id))
    if (this.mergeTask && rest === '/merge')
      return void response.writeHead(202, { Location: `${url.pathname}/task-status/1` }).end()
    if (rest === '/merge/task-status/1') return send(200, this.mergeTask)
    try {
      const answer = pull && (await this.answerPull(pull, `${method} ${rest}`, viewer, body))
      if (!answer) this.faults.push(`Bitbucket has no ${method} ${path} that is played here`)
      send(answer ? 200 : 404, answer ?? { error: { message: 'Not found' } })
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      send(error.status, { type: 'error', error: { message: error.message } })
    }
  }
}
