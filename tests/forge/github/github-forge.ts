/*
 * Simulates a GitHub server in memory, while bare repositories hold the commits. `answer` takes a
 * request through a fixed order: sign-in and other paths that need no viewer, the viewer check, a
 * refresh of pull request heads, and then GraphQL or the REST handler for the matched operation.
 * The GraphQL part and the REST handlers receive the forge itself, so they share its maps and
 * methods. Pushes and merges set `headsMoved`, and the next call of `followAll` then updates the
 * heads. Expected failures are thrown as `Refusal` and become HTTP errors on REST routes, while
 * breaches of the API description are collected in `faults`.
 */
import { join } from 'node:path'
import { ApiDescription, type Json } from '../check-api.ts'
import { type Call, ForgeServer, now, Refusal } from '../forge-server.ts'
import { BareRepository, type MergeMethod } from '../git-server.ts'
import { createGraphql } from './graphql.ts'
import type { Check, Comment, Pull, Repository, Review, Thread } from './records.ts'
import { restAnswers } from './rest.ts'

const descriptions = join(import.meta.dirname, '..', 'descriptions')
/** Ids of the real forge exceed 32 bits. */
const FIRST_ID = 5_000_000_000

export interface ThreadDraft {
  path: string
  line: number
  side?: 'LEFT' | 'RIGHT'
  startLine?: number | null
  startSide?: 'LEFT' | 'RIGHT'
  body: string
}
/**
 * What a node id leads to. The repository and pull request are stored beside the item, so a lookup
 * by id needs no search for its owner. A comment has a `thread` only if it belongs to a line of
 * the diff.
 */
type NodeRecord =
  | { kind: 'pull'; repo: Repository; pull: Pull }
  | { kind: 'thread'; repo: Repository; pull: Pull; thread: Thread }
  | { kind: 'comment'; repo: Repository; pull: Pull; comment: Comment; thread?: Thread }
  | { kind: 'label'; repo: Repository; name: string }

/**
 * Simulates GitHub. Requests and responses are checked against its published API descriptions, and git does the merges.
 * Undocumented rules are simulated, too: comments need a visible line, and authors can't approve their own pull requests.
 */
export class GitHubForge extends ForgeServer {
  readonly api = new ApiDescription(join(descriptions, 'github-api.json'))
  /**
   * Keys are full names in lower case, because lookups ignore case. The record's `fullName` keeps
   * the spelling it was given.
   */
  readonly repositories = new Map<string, Repository>()
  /**
   * Ids carry their kind as a prefix: PR_, PRRT_ for threads, PRRC_ for comments in threads, IC_
   * for general comments and LA_ for labels. Comments store only their number, so the prefix must
   * be added again to find them here.
   */
  readonly nodes = new Map<string, NodeRecord>()
  /**
   * Sign-ins by device code. `login` is missing until someone approves; `interval` counts seconds,
   * but `askedAt` counts milliseconds.
   */
  private readonly devices = new Map<string, { login?: string; interval: number; askedAt: number }>()
  /**
   * Field initializers run in order, so `createGraphql` gets a forge whose later fields, such as
   * `headsMoved`, aren't set yet. It may read those only once it answers questions.
   */
  private readonly answerQuestion = createGraphql(this, join(descriptions, 'github.graphql'))
  /**
   * Seconds between polls. The value is copied when a code is issued, so a change affects later
   * sign-ins only.
   */
  deviceInterval = 5

  constructor(root: string) {
    super(root, FIRST_ID)
  }

  /**
   * The token follows from the login, so a second call for the same person replaces the scopes
   * instead of adding another token.
   */
  addPerson(login: string, scopes = ['repo', 'read:org', 'workflow']): string {
    const token = `token-of-${login}`
    this.tokens.set(token, { login, scopes })
    return token
  }
  /**
   * `settings` are spread last and replace whole defaults: passing `labels` drops the three listed
   * here. Unless `people` is given, the owner is its only entry.
   */
  addRepository(fullName: string, settings: Partial<Repository> = {}): Repository {
    const [owner = '', name = ''] = fullName.split('/')
    const repository: Repository = {
      owner,
      name,
      fullName,
      git: new BareRepository(join(this.root, `${fullName}.git`)),
      private: false,
      labels: [
        { name: 'bug', color: 'd73a4a' },
        { name: 'ready', color: '0e8a16' },
        { name: 'documentation', color: '0075ca' },
      ],
      people: [owner],
      pulls: new Map(),
      heads: new Map(),
      checks: new Map(),
      lastNumber: 0,
      deleteBranchOnMerge: false,
      autoMerge: true,
      mergeQueue: false,
      issues: new Map(),
      ...settings,
    }
    this.repositories.set(fullName.toLowerCase(), repository)
    for (const { name: label } of repository.labels) this.noteLabel(repository, label)
    return repository
  }
  /**
   * The id is built from the names, so noting the same label twice is harmless, but a renamed
   * label needs a new call to be found under its new id.
   */
  noteLabel(repo: Repository, name: string): string {
    const id = `LA_${repo.fullName}_${name}`
    this.nodes.set(id, { kind: 'label', repo, name })
    return id
  }
  findRepository(owner: string, name: string): Repository {
    const found = this.repositories.get(`${owner}/${name}`.toLowerCase())
    if (!found) throw new Refusal(404, 'Not Found')
    return found
  }
  /**
   * Route parameters are text while the map's keys are numbers, hence the conversion. Text such as
   * "abc" becomes NaN, matches nothing and ends in the 404.
   */
  findPull(repo: Repository, number: number | string): Pull {
    const pull = repo.pulls.get(Number(number))
    if (!pull) throw new Refusal(404, 'Not Found')
    return pull
  }
  /**
   * General comments live in the pull request's events, the others in its threads. An id of the
   * other kind therefore gives a 404, even though the comment exists.
   */
  findComment(repo: Repository, id: number | string, kind: 'issueComment' | 'reviewComment') {
    for (const pull of repo.pulls.values()) {
      const talk = pull.events.find(event => event.comment?.id === Number(id))?.comment
      if (talk && kind === 'issueComment') return { pull, comment: talk }
      if (kind === 'reviewComment')
        for (const thread of pull.threads) {
          const comment = thread.comments.find(known => known.id === Number(id))
          if (comment) return { pull, thread, comment }
        }
    }
    throw new Refusal(404, 'Not Found')
  }
  /**
   * Without a `type` only the time of the last update changes. The actor defaults to the author,
   * so callers who act for somebody else must pass the login.
   */
  touch(pull: Pull, type?: string, actor = pull.author, fields: Record<string, unknown> = {}): void {
    pull.updatedAt = now()
    if (type) pull.events.push({ type, actor, createdAt: now(), fields })
  }

  /** `follow: false` skips updating the heads, which makes creating a thousand pull requests fast. */
  async openPull(
    repo: Repository,
    wanted: Pick<Pull, 'title' | 'base' | 'author'> & {
      body?: string
      head: string
      draft?: boolean
      maintainerCanModify?: boolean
    },
    follow = true,
  ): Promise<Pull> {
    // "bob:fix" means branch fix in bob's fork, and plain "fix" a branch of this repository. The
    // fork is looked up under the repository's own name, so a fork with another name isn't found.
    const [owner, branch] = wanted.head.includes(':') ? wanted.head.split(':') : [repo.owner, wanted.head]
    const headRepo = owner === repo.owner ? repo : this.findRepository(owner!, repo.name)
    // Only an open pull request with the same branch, head repository and base counts as a
    // duplicate. One branch may thus be proposed for two bases at once, or again after closing.
    const twin = [...repo.pulls.values()].find(
      pull =>
        pull.state === 'open' &&
        pull.head === branch &&
        pull.headRepo === headRepo &&
        pull.base === wanted.base,
    )
    const invalid = (errors: Json[]) => new Refusal(422, 'Validation Failed', { errors })
    if (twin && follow)
      throw invalid([
        {
          resource: 'PullRequest',
          code: 'custom',
          message: `A pull request already exists for ${owner}:${branch}.`,
        },
      ])
    if (follow && !(await headRepo.git.shaOf(`refs/heads/${branch}`)))
      throw invalid([{ resource: 'PullRequest', field: 'head', code: 'invalid' }])
    // Taken after the checks, so a refused request leaves no gap in the numbers.
    const number = ++repo.lastNumber
    const pull: Pull = {
      ...wanted,
      number,
      id: this.newId(),
      nodeId: `PR_${repo.fullName}_${number}`,
      body: wanted.body ?? '',
      head: branch!,
      headRepo,
      headSha: '',
      draft: wanted.draft ?? false,
      // "Allow edits by maintainers" is ticked unless the author changes that.
      maintainerCanModify: wanted.maintainerCanModify ?? headRepo !== repo,
      state: 'open',
      merged: false,
      queued: false,
      labels: [],
      assignees: [],
      reviewers: [],
      teams: [],
      reviews: [],
      threads: [],
      events: [],
      viewed: new Map(),
      reactions: [],
      createdAt: now(),
      updatedAt: now(),
    }
    // Must come before `followHeads`, which looks only at stored pull requests. The empty
    // `headSha` differs from any real one, so the new pull request counts as moved and gets its
    // head there.
    repo.pulls.set(number, pull)
    this.nodes.set(pull.nodeId, { kind: 'pull', repo, pull })
    if (follow) await this.followHeads(repo)
    return pull
  }
  /** Updates the heads of open pull requests from their branches. */
  async followHeads(repo: Repository): Promise<void> {
    // One read covers the branches of this repository. Pull requests from forks need a look into
    // their own repository below.
    repo.heads = await repo.git.heads()
    const moved: Pull[] = []
    for (const pull of repo.pulls.values()) {
      // Closed pull requests keep their last head, even if the branch moves on.
      if (pull.state !== 'open') continue
      if (pull.headRepo !== repo) {
        const sha = await pull.headRepo.git.shaOf(`refs/heads/${pull.head}`)
        // The commits must be in this repository before refs/pull/N/head can point to them. If the
        // branch is gone, the pull request keeps its old head.
        if (sha && sha !== pull.headSha)
          await repo.git.git('fetch', '--quiet', pull.headRepo.git.folder, `refs/heads/${pull.head}`)
        if (sha && sha !== pull.headSha) moved.push(Object.assign(pull, { headSha: sha }))
        continue
      }
      const sha = repo.heads.get(pull.head)
      if (sha && sha !== pull.headSha) moved.push(Object.assign(pull, { headSha: sha }))
    }
    if (!moved.length) return
    for (const pull of moved) pull.updatedAt = now()
    // All moved heads go into one call, which saves a git call for each pull request. The early
    // return above avoids a call with nothing to update.
    await repo.git.updateRefs(moved.map(pull => `update refs/pull/${pull.number}/head ${pull.headSha}`))
  }

  /**
   * A merge moves the base branch onto the pull request's own commits, and comparing with that
   * would show no changes. The recorded commit keeps the diff of a merged pull request intact.
   */
  baseSha(repo: Repository, pull: Pull): string {
    return pull.mergedOnto ?? repo.heads.get(pull.base)!
  }
  /**
   * Checks belong to a commit, so a new push starts without any, and none at all counts as nothing
   * failing. Any conclusion but SUCCESS fails, including that of a check that is still running.
   */
  failingChecks(repo: Repository, pull: Pull, required: boolean): Check[] {
    return (repo.checks.get(pull.headSha) ?? []).filter(
      check => check.required === required && check.conclusion !== 'SUCCESS',
    )
  }
  /**
   * The first obstacle wins: a draft with conflicts is DIRTY, and a draft with a failing required
   * check is DRAFT. UNSTABLE means that only optional checks fail.
   */
  async mergeState(repo: Repository, pull: Pull): Promise<string> {
    if (pull.state !== 'open') return 'UNKNOWN'
    if (!(await repo.git.mergedTree(repo.heads.get(pull.base)!, pull.headSha))) return 'DIRTY'
    if (pull.draft) return 'DRAFT'
    if (this.failingChecks(repo, pull, true).length) return 'BLOCKED'
    return this.failingChecks(repo, pull, false).length ? 'UNSTABLE' : 'CLEAN'
  }

  async addThread(
    repo: Repository,
    pull: Pull,
    author: string,
    draft: ThreadDraft,
    commitId = pull.headSha,
  ): Promise<Comment> {
    const { path, line, side = 'RIGHT', startLine, startSide, body } = draft
    const base = repo.heads.get(pull.base)!
    const shown = await repo.git.shownLines(base, commitId, path)
    const isShown = (wanted: number, on: 'LEFT' | 'RIGHT') =>
      shown.some(range => wanted >= range[on][0] && wanted <= range[on][1])
    if (!isShown(line, side) || (startLine && !isShown(startLine, startSide ?? side)))
      throw new Refusal(422, 'Validation Failed', {
        errors: [
          {
            resource: 'PullRequestReviewComment',
            code: 'custom',
            field: 'pull_request_review_thread.line',
            message: 'pull_request_review_thread.line must be part of the diff',
          },
        ],
      })
    // `commitId` and `baseCommit` fix the two texts that the line numbers refer to, so later
    // pushes don't change what the thread is about.
    const thread: Thread = {
      nodeId: `PRRT_${this.newId()}`,
      path,
      line,
      side,
      ...(startLine && { startLine, startSide: startSide ?? side }),
      commitId,
      baseCommit: await repo.git.mergeBase(base, commitId),
      resolved: false,
      comments: [],
    }
    pull.threads.push(thread)
    this.nodes.set(thread.nodeId, { kind: 'thread', repo, pull, thread })
    // The first comment is stored like a reply, which also registers its id and updates the pull
    // request's time.
    return this.addReply(repo, pull, thread, author, body)
  }
  addReply(repo: Repository, pull: Pull, thread: Thread, author: string, body: string): Comment {
    const comment: Comment = { id: this.newId(), author, body, createdAt: now(), reactions: [] }
    thread.comments.push(comment)
    this.nodes.set(`PRRC_${comment.id}`, { kind: 'comment', repo, pull, comment, thread })
    this.touch(pull)
    return comment
  }
  addComment(repo: Repository, pull: Pull, author: string, body: string): Comment {
    const comment: Comment = { id: this.newId(), author, body, createdAt: now(), reactions: [] }
    // The event is the comment's only place in the pull request, and `findComment` searches there.
    // Both share one timestamp.
    pull.events.push({ type: 'IssueComment', actor: author, createdAt: comment.createdAt, comment })
    this.nodes.set(`IC_${comment.id}`, { kind: 'comment', repo, pull, comment })
    this.touch(pull)
    return comment
  }
  /**
   * Checks come first, then the threads, then the review itself. Without `commitId` it applies to
   * the current head.
   */
  async submitReview(
    repo: Repository,
    pull: Pull,
    author: string,
    wanted: { event: string; body?: string | null; threads?: ThreadDraft[]; commitId?: string },
  ): Promise<Review> {
    const { event, body, threads = [], commitId = pull.headSha } = wanted
    const refuse = (text: string) => new Refusal(422, 'Unprocessable Entity', { errors: [text] })
    if (author === pull.author && event !== 'COMMENT')
      throw refuse(`Can not ${event === 'APPROVE' ? 'approve' : 'request changes on'} your own pull request`)
    // Only a plain comment needs text or threads; an approval may be empty.
    if (event === 'COMMENT' && !body && !threads.length) throw refuse("Body can't be blank")
    // Threads are checked one at a time while they are stored. If the third is refused, this
    // length lets the handler below cut off the first two.
    const before = pull.threads.length
    try {
      for (const thread of threads) await this.addThread(repo, pull, author, thread, commitId)
    } catch (error) {
      // A review is stored as a whole or not at all.
      pull.threads.length = before
      throw error
    }
    // Events and states have different names. An event missing here, such as COMMENT, becomes
    // COMMENTED.
    const state = { APPROVE: 'APPROVED', REQUEST_CHANGES: 'CHANGES_REQUESTED' } as const
    const review: Review = {
      id: this.newId(),
      author,
      body: body ?? '',
      state: state[event as keyof typeof state] ?? 'COMMENTED',
      submittedAt: now(),
      commitId,
    }
    pull.reviews.push(review)
    pull.events.push({ type: 'PullRequestReview', actor: author, createdAt: review.submittedAt, review })
    // Any submitted review, even a mere comment, answers the request for one.
    pull.reviewers = pull.reviewers.filter(login => login !== author)
    this.touch(pull)
    return review
  }

  async merge(
    repo: Repository,
    pull: Pull,
    viewer: string,
    wanted: { sha?: string; method?: MergeMethod; title?: string; message?: string },
  ): Promise<string> {
    const { sha, method = 'merge', title, message = '' } = wanted
    // Queued pull requests pass, because `mergeWaiting` merges them through this same method.
    if (repo.mergeQueue && !pull.queued)
      throw new Refusal(405, 'Changes must be made through the merge queue')
    if (pull.state !== 'open' || pull.draft) throw new Refusal(405, 'Pull Request is not mergeable')
    // A caller can name the head it has seen. If a push came in between, the merge is refused
    // instead of including unseen commits.
    if (sha && sha !== pull.headSha)
      throw new Refusal(409, 'Head branch was modified. Review and try the merge again.')
    if (this.failingChecks(repo, pull, true).length)
      throw new Refusal(405, 'Required status check is expected.')
    // For number 12 titled "Fix" on bob's branch fix, squashing gives "Fix (#12)", and the other
    // methods give "Merge pull request #12 from bob/fix".
    const usual =
      method === 'squash'
        ? `${pull.title} (#${pull.number})`
        : `Merge pull request #${pull.number} from ${pull.headRepo.owner}/${pull.head}`
    const text = `${title ?? usual}\n\n${message}`
    // Read before the merge, which moves the base branch. `baseSha` relies on this value
    // afterwards.
    const mergedOnto = repo.heads.get(pull.base)
    const commit = await repo.git.merge(pull.base, pull.headSha, method, text)
    // The base branch has moved, so other open pull requests must be compared with its new head on
    // the next request.
    this.headsMoved = true
    if (!commit) throw new Refusal(405, 'Pull Request is not mergeable')
    Object.assign(pull, {
      state: 'closed',
      merged: true,
      mergedBy: viewer,
      mergedAt: now(),
      closedAt: now(),
      mergeCommit: commit,
      mergedOnto,
      autoMerge: undefined,
      queued: false,
    })
    this.touch(pull, 'MergedEvent', viewer)
    this.touch(pull, 'ClosedEvent', viewer)
    // The branch may belong to a fork, hence `headRepo`. The pull request is closed by now, so its
    // `headSha` stays.
    if (repo.deleteBranchOnMerge) await pull.headRepo.git.git('update-ref', '-d', `refs/heads/${pull.head}`)
    return commit
  }

  /** Merges pull requests that wait in the queue or for their checks, if they are ready. */
  async mergeWaiting(repo: Repository): Promise<void> {
    for (const pull of repo.pulls.values()) {
      const isReady = pull.state === 'open' && (pull.queued || pull.autoMerge)
      // The empty wishes mean a merge commit with the usual title. A queued pull request without
      // auto-merge is merged in its author's name.
      if (isReady && !this.failingChecks(repo, pull, true).length)
        await this.merge(repo, pull, pull.autoMerge?.enabledBy ?? pull.author, {})
    }
  }

  /** Simulates the person's confirmation in the browser. */
  approveDevices(login: string): void {
    for (const device of this.devices.values()) device.login = login
  }
  /**
   * The first path issues a code, and other paths count as polls for the token. Refusals are
   * returned, not thrown, because `answer` sends them with status 200 and the client reads
   * `error`.
   */
  private signIn(path: string, text: string): unknown {
    const given = JSON.parse(text) as { device_code?: string; client_id?: string }
    if (!given.client_id) this.faults.push(`${path}: no client_id`)
    if (path === '/login/device/code') {
      const code = `device-${this.newId()}`
      this.devices.set(code, { interval: this.deviceInterval, askedAt: Date.now() })
      return {
        device_code: code,
        user_code: 'ABCD-1234',
        verification_uri: `${this.base}/login/device`,
        expires_in: 899,
        interval: this.deviceInterval,
      }
    }
    const device = this.devices.get(given.device_code ?? '')
    const refuse = (error: string, more = {}) => ({ error, error_description: `${error}.`, ...more })
    if (!device) return refuse('incorrect_device_code')
    // The wait also applies to the first poll, since issuing the code sets `askedAt`. With an
    // interval of 5, asking before 4950 ms is early; the 50 ms allow for inexact timers. An early
    // poll raises the interval to 10.
    const isEarly = Date.now() - device.askedAt < device.interval * 1000 - 50
    device.askedAt = Date.now()
    if (isEarly) {
      device.interval += 5
      return refuse('slow_down', { interval: device.interval })
    }
    // Comes after the check for haste, so even an approved device is told to slow down if it asks
    // too soon.
    if (!device.login) return refuse('authorization_pending')
    const token = `gho_${this.newId()}`
    this.tokens.set(token, { login: device.login, scopes: ['repo', 'read:org', 'workflow'] })
    return { access_token: token, token_type: 'bearer', scope: 'repo,read:org,workflow' }
  }

  /** Set after a push, so that the heads are updated. Tests that push directly to the repository must set it themselves. */
  headsMoved = true
  /**
   * The end of a chain of updates. Each new one waits for the one before, so two never change the
   * heads at the same time.
   */
  private following = Promise.resolve()
  /** Concurrent requests share one update. */
  private followAll(): Promise<void> {
    if (this.headsMoved) {
      // Cleared before the update starts, so that a push during the update sets it again and leads
      // to another one.
      this.headsMoved = false
      this.following = this.following.then(async () => {
        for (const repo of this.repositories.values()) await this.followHeads(repo)
      })
    }
    return this.following
  }
  protected override beforeGit(): Promise<void> {
    return this.followAll()
  }
  protected override afterPush(): void {
    this.headsMoved = true
  }
  /** Maintainers of the original repository may push to a fork while it has an open pull request that allows it. */
  protected override refusePush(fullName: string, viewer: string): string | null {
    const fork = this.repositories.get(fullName.toLowerCase())!
    const pulls = [...(fork.parent?.pulls.values() ?? [])]
    const isOpenToMaintainers =
      fork.parent?.people.includes(viewer) &&
      pulls.some(pull => pull.headRepo === fork && pull.state === 'open' && pull.maintainerCanModify)
    const mayPush = fork.people.includes(viewer) || isOpenToMaintainers
    return mayPush ? null : `Permission to ${fullName}.git denied to ${viewer}.`
  }
  /**
   * "/bob/tools.git/info/refs" leads to "bob/tools". Paths of another form and unknown
   * repositories count as public.
   */
  protected override isPrivate(path: string): boolean {
    const fullName = /^\/(.+)\.git\//.exec(path)?.[1]?.toLowerCase() ?? ''
    return this.repositories.get(fullName)?.private ?? false
  }

  protected async answer({ request, response, method, url, text, token, viewer }: Call): Promise<void> {
    // Clients of a company's own server use other prefixes: "/api/v3/repos" becomes "/repos". The
    // lookahead keeps the slash and leaves a path like "/api/v30" alone.
    const path = url.pathname.replace(/^\/api\/v3(?=\/)/, '').replace(/^\/api\/graphql$/, '/graphql')
    const send = (status: number, body?: unknown, headers: Record<string, string> = {}) => {
      const data = body === undefined ? '' : JSON.stringify(body)
      // Equal bodies get equal tags, and a client that sends the tag back gets a 304 without a
      // body. The body "{}" has the tag "2-f62".
      const etag = `"${Buffer.from(data).length}-${hash(data)}"`
      const isSame = method === 'GET' && status === 200 && request.headers['if-none-match'] === etag
      this.log.push(`${method} ${path} ${isSame ? 304 : status}`)
      response.writeHead(isSame ? 304 : status, {
        'Content-Type': 'application/json; charset=utf-8',
        'X-OAuth-Scopes': this.tokens.get(token ?? '')?.scopes.join(', ') ?? '',
        'X-RateLimit-Limit': '5000',
        'X-RateLimit-Remaining': '4990',
        'X-RateLimit-Reset': String(Math.ceil(Date.now() / 1000) + 3600),
        ETag: etag,
        ...headers,
      })
      response.end(isSame ? '' : data)
    }
    if (path === '/meta') return void response.writeHead(200, { 'X-GitHub-Request-Id': 'stand-in' }).end('{}')
    if (path === '/login/device' && method === 'GET') {
      // Opening the page counts as the confirmation, so a browser needs no further click.
      this.approveDevices('bob')
      return void response.writeHead(200, { 'Content-Type': 'text/html' }).end('<p>Bob is signed in.</p>')
    }
    if (path.startsWith('/login/')) return send(200, this.signIn(path, text))
    if (path.startsWith('/avatars/')) {
      const picture =
        '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><circle cx="20" cy="20" r="20" fill="#7c8"/></svg>'
      return void response.writeHead(200, { 'Content-Type': 'image/svg+xml' }).end(picture)
    }
    if (!viewer) return send(401, { message: 'Bad credentials', documentation_url: 'unset' })
    // Must finish before any handler runs, or it would see heads from before the last push.
    await this.followAll()
    if (path === '/graphql') {
      const question = JSON.parse(text) as { query: string; variables: Record<string, unknown> }
      return send(200, await this.answerQuestion(question, viewer))
    }
    const route = this.api.find(method, path)
    if (!route) {
      // Recorded in addition to the 404, which a client might take for an ordinary missing item.
      this.faults.push(`GitHub has no ${method} ${path} among the operations that are described here`)
      return send(404, { message: 'Not Found' })
    }
    const body = text ? (JSON.parse(text) as Record<string, Json>) : undefined
    // Checked before the handler runs, so a malformed request changes nothing.
    const fault = this.api.requestFault(route, url.searchParams, body)
    if (fault) {
      this.faults.push(fault)
      return send(422, { message: fault })
    }
    try {
      const repo = route.params.owner
        ? this.findRepository(route.params.owner, route.params.repo!)
        : undefined
      // GitHub treats pull requests as issues too, so either parameter can name one.
      const number = route.params.pull_number ?? route.params.issue_number
      // Each operation in use needs an entry under its method and path. `repo` and `pull` are
      // undefined for routes without those parameters, despite their types, so such handlers
      // mustn't read them.
      const result = await restAnswers[`${route.method} ${route.path}`]!({
        forge: this,
        repo: repo!,
        pull: (number && repo ? this.findPull(repo, number) : undefined)!,
        params: route.params,
        query: url.searchParams,
        body: body ?? {},
        viewer,
      })
      const status = result.status ?? 200
      const whole = this.api.complete(route, status, result.body)
      const wrong = this.api.answerFault(route, status, whole)
      // A wrong answer is recorded but still sent, so the client carries on and the fault names
      // the cause.
      if (wrong) this.faults.push(`Stand-in: ${wrong}`)
      send(status, whole)
    } catch (error) {
      // Only refusals are expected here; other errors are bugs and must not look like an answer
      // from the forge.
      if (!(error instanceof Refusal)) throw error
      send(error.status, { message: error.message, ...error.more, documentation_url: 'unset' })
    }
  }
}

function hash(text: string): string {
  let value = 0
  // `Math.imul` and `| 0` keep the value within 32 bits for texts of any length. "ab" gives 97 *
  // 31 + 98 = 3105, which is c21.
  for (let i = 0; i < text.length; i++) value = (Math.imul(value, 31) + text.charCodeAt(i)) | 0
  // The value can be negative by now; the shift makes it unsigned, so the text has no minus sign.
  return (value >>> 0).toString(16)
}
