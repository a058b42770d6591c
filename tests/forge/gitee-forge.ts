import { join } from 'node:path'
import { type Call, ForgeServer, now, Refusal } from './forge-server.ts'
import { BareRepository, type MergeMethod } from './git-server.ts'

type Body = Record<string, unknown>
export interface GiteePull {
  number: number
  title: string
  body: string
  head: string
  base: string
  author: string
  state: 'open' | 'closed' | 'merged'
  draft: boolean
  sha: string
  baseSha: string
  labels: string[]
  /** Whether each reviewer has approved. */
  assignees: Map<string, boolean>
  comments: { id: number; author: string; body: string; path?: string; createdAt: string }[]
}
/** Fields of each operation from the forge's documentation; others are errors. There is no API description. */
const KNOWN: Record<string, string> = {
  'GET /user': '',
  'GET /user/repos': 'sort direction q page per_page',
  'GET /repos/{repo}': '',
  'GET /repos/{repo}/labels': '',
  'GET /repos/{repo}/collaborators': 'page per_page',
  'GET /repos/{repo}/pulls': 'state head base sort direction page per_page',
  'POST /repos/{repo}/pulls': 'title head base body draft',
  'GET /repos/{repo}/pulls/{number}': '',
  'PATCH /repos/{repo}/pulls/{number}': 'title body state draft',
  'GET /repos/{repo}/pulls/{number}/commits': '',
  'GET /repos/{repo}/pulls/{number}/comments': 'page per_page',
  'POST /repos/{repo}/pulls/{number}/comments': 'body commit_id path position',
  'GET /repos/{repo}/pulls/comments/{id}': '',
  'PATCH /repos/{repo}/pulls/comments/{id}': 'body',
  'DELETE /repos/{repo}/pulls/comments/{id}': '',
  'POST /repos/{repo}/pulls/{number}/labels': '0 1 2 3',
  'DELETE /repos/{repo}/pulls/{number}/labels/{name}': '',
  'POST /repos/{repo}/pulls/{number}/assignees': 'assignees',
  'DELETE /repos/{repo}/pulls/{number}/assignees': 'assignees',
  'POST /repos/{repo}/pulls/{number}/review': 'force',
  'PUT /repos/{repo}/pulls/{number}/merge': 'merge_method prune_source_branch title description',
}

/** Simulates Gitee with one repository. */
export class GiteeForge extends ForgeServer {
  readonly git: BareRepository
  readonly pulls: GiteePull[] = []

  constructor(
    root: string,
    readonly fullName: string,
    readonly people: readonly string[],
  ) {
    super(root, 100)
    this.git = new BareRepository(join(root, `${fullName}.git`))
    for (const login of people) this.tokens.set(`token-of-${login}`, { login, scopes: [] })
  }
  async openPull(
    wanted: Pick<GiteePull, 'title' | 'head' | 'author'> & Partial<GiteePull>,
  ): Promise<GiteePull> {
    const pull: GiteePull = {
      number: this.pulls.length + 1,
      body: '',
      base: 'main',
      state: 'open',
      draft: false,
      sha: '',
      baseSha: '',
      labels: [],
      assignees: new Map(),
      comments: [],
      ...wanted,
    }
    this.pulls.push(pull)
    await this.record(pull)
    return pull
  }
  private user = (login: string) => ({
    id: login.length,
    login,
    name: login,
    avatar_url: `${this.base}/${login}.png`,
  })
  private repository() {
    const { fullName } = this
    const permission = { pull: true, push: true, admin: false }
    return { id: 1, full_name: fullName, private: true, pushed_at: now(), default_branch: 'main', permission }
  }
  private async record(pull: GiteePull): Promise<Body> {
    if (pull.state === 'open') {
      pull.sha = (await this.git.shaOf(`refs/heads/${pull.head}`)) ?? pull.sha
      pull.baseSha = (await this.git.shaOf(`refs/heads/${pull.base}`))!
      await this.git.git('update-ref', `refs/pull/${pull.number}/head`, pull.sha)
    }
    const end = (ref: string, sha: string) => ({ label: ref, ref, sha, repo: this.repository() })
    return {
      id: 1000 + pull.number,
      number: pull.number,
      title: pull.title,
      body: pull.body,
      state: pull.state,
      draft: pull.draft,
      html_url: `${this.base}/${this.fullName}/pulls/${pull.number}`,
      created_at: '2026-01-01T08:00:00+08:00',
      updated_at: now(),
      merged_at: pull.state === 'merged' ? now() : null,
      mergeable: (await this.git.mergedTree(pull.baseSha, pull.sha)) !== null,
      user: this.user(pull.author),
      assignees: [...pull.assignees].map(([login, accept]) => ({ ...this.user(login), accept })),
      labels: pull.labels.map(name => ({ id: 1, name, color: 'd73a4a' })),
      head: end(pull.head, pull.sha),
      base: end(pull.base, pull.baseSha),
    }
  }
  private toComment = ({ id, author, body, path, createdAt }: GiteePull['comments'][number]) => ({
    id,
    body,
    user: this.user(author),
    created_at: createdAt,
    ...(path && { path, comment_type: 'diff_comment' }),
  })

  private async answerPull(pull: GiteePull, rest: string, viewer: string, body: Body, names: string[]) {
    switch (rest) {
      case 'GET ':
        return await this.record(pull)
      case 'PATCH ':
        Object.assign(pull, body)
        return await this.record(pull)
      case 'GET /commits': {
        const log = await this.git.git('log', '--format=%H%x00%s%x00%aI', `${pull.baseSha}..${pull.sha}`)
        const lines = log.split('\n').filter(Boolean)
        const commits = lines.map(line => line.split('\0'))
        return commits.map(([sha, message, date]) => ({ sha, commit: { message, author: { date } } }))
      }
      case 'GET /comments':
        return pull.comments.map(this.toComment)
      case 'POST /comments':
        pull.comments.push({ id: this.newId(), author: viewer, body: body.body as string, createdAt: now() })
        return this.toComment(pull.comments.at(-1)!)
      case 'POST /labels':
        pull.labels.push(...Object.values(body as Record<string, string>))
        return []
      case 'POST /assignees':
        for (const login of (body.assignees as string).split(',')) pull.assignees.set(login, false)
        return await this.record(pull)
      case 'DELETE /assignees':
        for (const login of names) pull.assignees.delete(login)
        return await this.record(pull)
      case 'POST /review':
        if (!pull.assignees.has(viewer)) throw new Refusal(403, 'You are not asked to review this.')
        pull.assignees.set(viewer, true)
        return {}
      case 'PUT /merge': {
        const text = (body.title as string) ?? 'Merged'
        const merged = await this.git.merge(pull.base, pull.sha, body.merge_method as MergeMethod, text)
        if (!merged) throw new Refusal(400, 'This pull request can not be merged.')
        if (body.prune_source_branch) await this.git.git('update-ref', '-d', `refs/heads/${pull.head}`)
        pull.state = 'merged'
        return { sha: merged, merged: true, message: 'Pull Request merged' }
      }
      default:
        return undefined
    }
  }
  private async answerAll(path: string, viewer: string, body: Body): Promise<unknown> {
    switch (path) {
      case 'GET /user':
        return this.user(viewer)
      case 'GET /user/repos':
        return [this.repository()]
      case 'GET /repos/{repo}':
        return this.repository()
      case 'GET /repos/{repo}/labels':
        return [{ id: 1, name: 'bug', color: 'd73a4a' }]
      case 'GET /repos/{repo}/collaborators':
        return this.people.map(this.user)
      case 'GET /repos/{repo}/pulls':
        return await Promise.all(this.pulls.map(pull => this.record(pull)))
      case 'POST /repos/{repo}/pulls':
        return await this.record(await this.openPull({ ...(body as unknown as GiteePull), author: viewer }))
      default:
        return undefined
    }
  }

  protected async answer({ method, url, text, viewer, response }: Call): Promise<void> {
    const send = (status: number, body: unknown) => {
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
    }
    if (!viewer) return send(401, { message: '401 Unauthorized: Access token does not exist' })
    const path = url.pathname.replace(/^\/api\/v5/, '').replace(`/repos/${this.fullName}`, '/repos/{repo}')
    const body = text ? (JSON.parse(text) as Body) : {}
    const name = path
      .replace(/\/pulls\/\d+/, '/pulls/{number}')
      .replace(/\/comments\/\d+$/, '/comments/{id}')
      .replace(/\/labels\/[^/]+$/, '/labels/{name}')
    const known = KNOWN[`${method} ${name}`]?.split(' ')
    const odd = [...url.searchParams.keys(), ...Object.keys(body)].find(key => !known?.includes(key))
    if (!known || odd) this.faults.push(`${method} ${path}: unknown ${odd ?? 'operation'}`)
    const [, number, rest = ''] = /\/pulls\/(\d+)(.*)$/.exec(path) ?? []
    const pull = this.pulls.find(one => one.number === Number(number))
    const [, commentId] = /\/comments\/(\d+)$/.exec(path) ?? []
    try {
      if (commentId) {
        const id = Number(commentId)
        const comment = this.pulls.flatMap(({ comments }) => comments).find(one => one.id === id)!
        if (method === 'PATCH') Object.assign(comment, body)
        else if (method === 'DELETE')
          for (const one of this.pulls) one.comments = one.comments.filter(other => other !== comment)
        return send(200, this.toComment(comment))
      }
      const names = url.searchParams.get('assignees')?.split(',') ?? []
      const answer = pull
        ? await this.answerPull(pull, `${method} ${rest}`, viewer, body, names)
        : await this.answerAll(`${method} ${name}`, viewer, body)
      send(answer ? 200 : 404, answer ?? { message: 'Not Found Project' })
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      send(error.status, { message: error.message })
    }
  }
}
