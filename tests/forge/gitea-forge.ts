import { join } from 'node:path'
import { ApiDescription, type Json } from './check-api.ts'
import { type Call, ForgeServer, now, Refusal } from './forge-server.ts'
import { BareRepository, type MergeMethod } from './git-server.ts'

interface ReviewComment {
  id: number
  author: string
  path: string
  body: string
  position: number
  original_position: number
  /** The commit that last changed the line, not the reviewed one. */
  commit_id: string
  createdAt: string
}
interface Review {
  id: number
  author: string
  commit_id: string
  state: string
  body: string
  comments: ReviewComment[]
  submittedAt: string
}
export interface GiteaPull {
  number: number
  title: string
  body: string
  head: string
  base: string
  author: string
  state: 'open' | 'closed'
  sha: string
  mergeBase?: string
  mergedBy?: string
  labels: number[]
  assignees: string[]
  reviewers: string[]
  reviews: Review[]
  timeline: { id: number; type: string; user: string; body: string; created_at: string; review_id?: number }[]
  updatedAt: string
}

interface ReviewRequest {
  event: string
  commit_id: string
  body: string
  comments: { path: string; body: string; new_position?: number; old_position?: number }[]
}

interface Asked {
  pull: GiteaPull
  params: Record<string, string>
  query: URLSearchParams
  body: Record<string, Json | undefined>
  viewer: string
}
interface Answer {
  status?: number
  body?: unknown
}
const LABELS = [
  { id: 1, name: 'bug', color: 'd73a4a' },
  { id: 2, name: 'ready', color: '0e8a16' },
]

/** Simulates Gitea and Forgejo with one repository. Requests and responses are checked against the published API description. */
export class GiteaForge extends ForgeServer {
  /** True while the forge still checks for conflicts. It reports "not mergeable" then, for up to half a minute after a push. */
  isChecking = false
  private readonly api = new ApiDescription(join(import.meta.dirname, 'descriptions', 'gitea-api.json'))
  readonly git: BareRepository
  readonly pulls: GiteaPull[] = []
  readonly statuses = [{ id: 1, context: 'test', status: 'success', created_at: now(), updated_at: now() }]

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
    wanted: Pick<GiteaPull, 'title' | 'head' | 'author'> & Partial<GiteaPull>,
  ): Promise<GiteaPull> {
    const pull: GiteaPull = {
      number: this.pulls.length + 1,
      body: '',
      base: 'main',
      state: 'open',
      sha: '',
      labels: [],
      assignees: [],
      reviewers: [],
      reviews: [],
      timeline: [],
      updatedAt: now(),
      ...wanted,
    }
    this.pulls.push(pull)
    await this.record(pull)
    return pull
  }
  private tell(pull: GiteaPull, type: string, user: string, body = '', reviewId?: number): number {
    const id = this.newId()
    const review = reviewId === undefined ? {} : { review_id: reviewId }
    pull.timeline.push({ id, type, user, body, created_at: now(), ...review })
    pull.updatedAt = now()
    return id
  }

  private user = (login: string) => ({ id: login.length, login, avatar_url: `${this.base}/avatars/${login}` })
  private repository() {
    return {
      id: 1,
      full_name: this.fullName,
      clone_url: `${this.base}/${this.fullName}.git`,
      default_branch: 'main',
      private: false,
      permissions: { admin: false, push: true, pull: true },
      allow_merge_commits: true,
      allow_rebase: true,
      allow_squash_merge: true,
      default_merge_style: 'squash',
      updated_at: now(),
    }
  }
  private async record(pull: GiteaPull) {
    const { git } = this
    const baseSha = (await git.shaOf(`refs/heads/${pull.base}`))!
    if (pull.state === 'open') {
      pull.sha = (await git.shaOf(`refs/heads/${pull.head}`)) ?? pull.sha
      pull.mergeBase = await git.mergeBase(baseSha, pull.sha)
      await git.git('update-ref', `refs/pull/${pull.number}/head`, pull.sha)
    }
    const isDraft = /^wip:/i.test(pull.title)
    const isClean = pull.state === 'open' && (await git.mergedTree(baseSha, pull.sha)) !== null
    // The forge names the branch's newest commit here, even if it was pushed after the merge.
    const tip = (await git.shaOf(`refs/heads/${pull.head}`)) ?? pull.sha
    const files = await git.files(pull.mergeBase!, pull.sha)
    const sum = (key: 'additions' | 'deletions') => files.reduce((total, file) => total + file[key], 0)
    return {
      id: pull.number,
      number: pull.number,
      title: pull.title,
      body: pull.body,
      state: pull.state,
      draft: isDraft,
      merged: pull.mergedBy !== undefined,
      ...(pull.mergedBy && { merged_by: this.user(pull.mergedBy), merged_at: pull.updatedAt }),
      mergeable: isClean && !isDraft && !this.isChecking,
      merge_base: pull.mergeBase,
      html_url: `${this.base}/${this.fullName}/pulls/${pull.number}`,
      user: this.user(pull.author),
      labels: LABELS.filter(({ id }) => pull.labels.includes(id)),
      assignees: pull.assignees.map(this.user),
      requested_reviewers: pull.reviewers.map(this.user),
      head: { ref: pull.head, sha: tip, repo: this.repository() },
      base: { ref: pull.base, sha: baseSha, repo: this.repository() },
      created_at: '2026-01-01T00:00:00Z',
      updated_at: pull.updatedAt,
      additions: sum('additions'),
      deletions: sum('deletions'),
      changed_files: files.length,
    }
  }
  private readonly toReview = ({ id, author, comments, submittedAt, ...review }: Review) => ({
    ...review,
    id,
    user: this.user(author),
    comments_count: comments.length,
    submitted_at: submittedAt,
  })

  private readonly answers: Record<string, (asked: Asked) => Answer | Promise<Answer>> = {
    'GET /user': ({ viewer }) => ({ body: this.user(viewer) }),
    'GET /repos/search': () => ({ body: { ok: true, data: [this.repository()] } }),
    'GET /repos/issues/search': ({ query, viewer }) => {
      const fits = (pull: GiteaPull) =>
        pull.state === 'open' &&
        (!query.get('created') || pull.author === viewer) &&
        (!query.get('assigned') || pull.assignees.includes(viewer)) &&
        (!query.get('review_requested') ||
          (pull.reviewers.includes(viewer) && !pull.reviews.some(({ author }) => author === viewer)))
      const toIssue = ({ number, title, author, updatedAt }: GiteaPull) => ({
        number,
        title,
        state: 'open',
        user: this.user(author),
        html_url: `${this.base}/${this.fullName}/pulls/${number}`,
        updated_at: updatedAt,
        repository: { full_name: this.fullName },
      })
      return { body: this.pulls.filter(fits).map(toIssue) }
    },
    'GET /repos/{owner}/{repo}': () => ({ body: this.repository() }),
    'GET /repos/{owner}/{repo}/labels': () => ({ body: LABELS }),
    'GET /repos/{owner}/{repo}/assignees': () => ({ body: this.people.map(this.user) }),
    'GET /repos/{owner}/{repo}/reviewers': () => ({ body: this.people.map(this.user) }),
    'GET /repos/{owner}/{repo}/pulls': async ({ query }) => {
      const found = this.pulls.filter(({ state }) => query.get('state') === 'all' || state === 'open')
      return { body: await Promise.all(found.toReversed().map(pull => this.record(pull))) }
    },
    'POST /repos/{owner}/{repo}/pulls': async ({ body, viewer }) => {
      const pull = await this.openPull({ ...(body as { title: string; head: string }), author: viewer })
      return { status: 201, body: await this.record(pull) }
    },
    'GET /repos/{owner}/{repo}/pulls/{index}': async ({ pull }) => ({ body: await this.record(pull) }),
    'PATCH /repos/{owner}/{repo}/pulls/{index}': async ({ pull, body, viewer }) => {
      if (body.state && body.state !== pull.state)
        this.tell(pull, body.state === 'open' ? 'reopen' : 'close', viewer)
      Object.assign(pull, body)
      return { body: await this.record(pull) }
    },
    'GET /repos/{owner}/{repo}/pulls/{index}/commits': async ({ pull }) => {
      const range = `${pull.mergeBase}..${pull.sha}`
      const log = await this.git.git('log', '--format=%H%x00%s%x00%an%x00%aI', range)
      const commits = log.split('\n').map(line => {
        const [sha, message, name, date] = line.split('\0')
        return { sha, commit: { message, author: { name, date } } }
      })
      return { body: commits }
    },
    'POST /repos/{owner}/{repo}/pulls/{index}/merge': async ({ pull, body, viewer }) => {
      const { mergeable } = await this.record(pull)
      if (body.head_commit_id && body.head_commit_id !== pull.sha) throw new Refusal(409, 'head out of date')
      if (!mergeable) throw new Refusal(405, 'Please try again later')
      const text = body.MergeTitleField as string | undefined
      await this.git.merge(pull.base, pull.sha, body.Do as MergeMethod, text ?? 'Merge')
      Object.assign(pull, { state: 'closed', mergedBy: viewer })
      this.tell(pull, 'merge_pull', viewer)
      if (body.delete_branch_after_merge) await this.git.git('update-ref', '-d', `refs/heads/${pull.head}`)
      return {}
    },
    'GET /repos/{owner}/{repo}/pulls/{index}/reviews': ({ pull }) => ({
      body: pull.reviews.map(this.toReview),
    }),
    'POST /repos/{owner}/{repo}/pulls/{index}/reviews': async ({ pull, body, viewer }) => {
      const { event, body: text, comments, commit_id } = body as unknown as ReviewRequest
      if (event === 'APPROVED' && viewer === pull.author)
        throw new Refusal(422, 'approve your own pull is not allowed')
      if (event !== 'APPROVED' && !text && !comments.length)
        throw new Refusal(422, `review event ${event} requires a body or a comment`)
      const makeComment = async ({ path, body: words, ...at }: ReviewRequest['comments'][0]) => {
        const line = `-L${at.new_position},${at.new_position}`
        const blame = at.new_position && this.git.git('blame', '--porcelain', line, pull.sha, '--', path)
        return {
          id: this.newId(),
          author: viewer,
          path,
          body: words,
          position: at.new_position ?? 0,
          original_position: at.old_position ?? 0,
          commit_id: ((await blame) || pull.mergeBase!).split(' ')[0]!,
          createdAt: now(),
        }
      }
      const made = await Promise.all(comments.map(makeComment))
      // A review that was begun on the website is published with the new one.
      const begun = pull.reviews.find(({ author, state }) => author === viewer && state === 'PENDING')
      if (begun) pull.reviews.splice(pull.reviews.indexOf(begun), 1)
      const review = {
        author: viewer,
        commit_id,
        state: event,
        body: text,
        comments: [...(begun?.comments ?? []), ...made],
        submittedAt: now(),
      }
      pull.reviews.push({ id: this.newId(), ...review })
      this.tell(pull, 'review', viewer, text, pull.reviews.at(-1)!.id)
      return { status: 201, body: this.toReview(pull.reviews.at(-1)!) }
    },
    'GET /repos/{owner}/{repo}/pulls/{index}/reviews/{id}/comments': ({ pull, params }) => {
      const review = pull.reviews.find(({ id }) => id === Number(params.id))!
      const comments = review.comments.map(({ author, createdAt, ...comment }) => ({
        ...comment,
        user: this.user(author),
        created_at: createdAt,
        html_url: `${this.base}/${this.fullName}/pulls/${pull.number}#issuecomment-${comment.id}`,
      }))
      return { body: comments }
    },
    'POST /repos/{owner}/{repo}/pulls/{index}/requested_reviewers': ({ pull, body }) => {
      pull.reviewers.push(...(body.reviewers as string[]))
      return { status: 201, body: [] }
    },
    'DELETE /repos/{owner}/{repo}/pulls/{index}/requested_reviewers': ({ pull, body }) => {
      pull.reviewers = pull.reviewers.filter(login => !(body.reviewers as string[]).includes(login))
      return { status: 204 }
    },
    'GET /repos/{owner}/{repo}/issues/{index}/timeline': ({ pull }) => ({
      body: pull.timeline.map(entry => ({ ...entry, user: this.user(entry.user) })),
    }),
    'POST /repos/{owner}/{repo}/issues/{index}/comments': ({ pull, body, viewer }) => {
      const id = this.tell(pull, 'comment', viewer, body.body as string)
      return { status: 201, body: { id, body: body.body } }
    },
    'PATCH /repos/{owner}/{repo}/issues/comments/{id}': ({ params, body }) => {
      const comments = this.pulls.flatMap(({ timeline }) => timeline)
      const comment = comments.find(({ id }) => id === Number(params.id))!
      comment.body = body.body as string
      return { body: { id: comment.id, body: comment.body } }
    },
    'DELETE /repos/{owner}/{repo}/issues/comments/{id}': ({ params }) => {
      for (const pull of this.pulls)
        pull.timeline = pull.timeline.filter(({ id }) => id !== Number(params.id))
      return { status: 204 }
    },
    'POST /repos/{owner}/{repo}/issues/{index}/labels': ({ pull, body }) => {
      pull.labels.push(...(body.labels as number[]))
      return { status: 200, body: LABELS }
    },
    'DELETE /repos/{owner}/{repo}/issues/{index}/labels/{id}': ({ pull, params }) => {
      pull.labels = pull.labels.filter(id => id !== Number(params.id))
      return { status: 204 }
    },
    'GET /repos/{owner}/{repo}/commits/{ref}/statuses': () => ({ body: this.statuses }),
  }

  protected async answer({ method, url, text, viewer, response }: Call): Promise<void> {
    const path = url.pathname.replace(/^\/api\/v1/, '')
    const send = (status: number, body?: unknown) => {
      this.log.push(`${method} ${path} ${status}`)
      response.writeHead(status, { 'Content-Type': 'application/json' })
      response.end(body === undefined ? '' : JSON.stringify(body))
    }
    if (path === '/version' || path === '/api/forgejo/v1/version') return send(200, { version: '11.0.0' })
    if (/^\/api\/v[34]\//.test(path)) return send(404, { message: 'Not found' })
    if (!viewer) return send(401, { message: 'token is required' })
    const route = this.api.find(method, path)
    const answer = route && this.answers[`${method} ${route.path}`]
    if (!answer) {
      this.faults.push(`Gitea has no ${method} ${path}, or it isn't played here`)
      return send(404, { message: 'Not found' })
    }
    const body = text ? (JSON.parse(text) as Record<string, Json>) : undefined
    const fault = this.api.requestFault(route, url.searchParams, body)
    if (fault) this.faults.push(fault)
    const pull = this.pulls.find(({ number }) => String(number) === route.params.index)
    if (route.params.index && !pull) return send(404, { message: 'Not found' })
    try {
      const asked = { pull: pull!, params: route.params, query: url.searchParams, body: body ?? {}, viewer }
      const { status = 200, body: told } = await answer(asked)
      send(status, told)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      send(error.status, { message: error.message })
    }
  }
}
