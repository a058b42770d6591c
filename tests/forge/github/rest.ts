/*
 * Holds the answers to REST requests in a table keyed by method and path template. A handler gets
 * the records the request refers to, reads them or changes them through the forge, and returns a
 * status and a body in the snake_case form of the API. Refused requests leave by throwing a
 * Refusal with an HTTP status. The records are shared with the rest of the forge, so a change made
 * here shows in later answers of other interfaces too.
 */
import type { Json } from '../check-api.ts'
import { Refusal } from '../forge-server.ts'
import type { MergeMethod } from '../git-server.ts'
import type { GitHubForge } from './github-forge.ts'
import type { Comment, Pull, Repository } from './records.ts'

/**
 * Handlers use repo and pull without checking them, so whoever calls a handler must have resolved
 * both for the routes that read them. The body keeps the snake_case keys of the request.
 */
interface Asked {
  forge: GitHubForge
  repo: Repository
  pull: Pull
  params: Record<string, string>
  query: URLSearchParams
  body: Record<string, Json | undefined>
  viewer: string
}
/**
 * Handlers set a status when they created something (201) or have nothing to return (204), and
 * leave it out for a plain answer with a body.
 */
interface Answer {
  status?: number
  body?: unknown
}

/**
 * The id is a small hash of the login, so the same person has the same number in each answer
 * without being stored: "a" gives 7 * 31 + 97 = 314, and "ab" gives 314 * 31 + 98 = 9832. The
 * modulo keeps it below 1,000,003.
 */
const person = (forge: GitHubForge, login: string) => ({
  login,
  id: [...login].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 1_000_003, 7),
  node_id: `U_${login}`,
  avatar_url: `${forge.base}/avatars/${login}`,
  html_url: `${forge.base}/${login}`,
  type: 'User',
  site_admin: false,
})
/**
 * The permissions and the update time are constants and don't depend on who asks.
 */
const repository = (forge: GitHubForge, repo: Repository) => ({
  id: repo.name.length,
  name: repo.name,
  full_name: repo.fullName,
  owner: person(forge, repo.owner),
  private: repo.private,
  description: `The ${repo.name} of ${repo.owner}`,
  default_branch: 'main',
  html_url: `${forge.base}/${repo.fullName}`,
  clone_url: `${forge.base}/${repo.fullName}.git`,
  updated_at: '2026-01-01T00:00:00Z',
  permissions: { admin: false, push: true, pull: true },
})
const webOf = (forge: GitHubForge, repo: Repository, pull: Pull) =>
  `${forge.base}/${repo.fullName}/pull/${pull.number}`
/**
 * Shows a pull request in the context of the asked repository, which provides the base side; the
 * head side comes from the fork, or from the same repository if there is none. The base branch
 * must be a key of heads, as its commit is read without a check.
 */
function pullRecord({ forge, repo }: Asked, pull: Pull) {
  const side = (where: Repository, ref: string, sha: string) => ({
    label: `${where.owner}:${ref}`,
    ref,
    sha,
    user: person(forge, where.owner),
    repo: repository(forge, where),
  })
  return {
    id: pull.id,
    node_id: pull.nodeId,
    number: pull.number,
    title: pull.title,
    body: pull.body,
    state: pull.state,
    draft: pull.draft,
    user: person(forge, pull.author),
    html_url: webOf(forge, repo, pull),
    labels: [],
    assignees: pull.assignees.map(login => person(forge, login)),
    requested_reviewers: pull.reviewers.map(login => person(forge, login)),
    created_at: pull.createdAt,
    updated_at: pull.updatedAt,
    closed_at: pull.closedAt ?? null,
    merged_at: pull.mergedAt ?? null,
    head: side(pull.headRepo, pull.head, pull.headSha),
    base: side(repo, pull.base, repo.heads.get(pull.base)!),
    merged: pull.merged,
  }
}
const commentRecord = ({ forge, repo }: Asked, pull: Pull, comment: Comment, prefix: string) => ({
  id: comment.id,
  node_id: `${prefix}_${comment.id}`,
  body: comment.body,
  user: person(forge, comment.author),
  created_at: comment.createdAt,
  updated_at: comment.createdAt,
  html_url: `${webOf(forge, repo, pull)}#${comment.id}`,
})

/**
 * Builds the three handlers for one kind of comment. The kind limits the lookup, and the prefix
 * makes the node id agree with the one GraphQL gives for the same comment.
 */
function editComment(kind: 'issueComment' | 'reviewComment', prefix: string) {
  const find = ({ forge, repo, params }: Asked) => forge.findComment(repo, params.comment_id!, kind)
  // Lookup for changes: only the author gets past it, and the pull request is touched once that is
  // settled, so a refused request leaves no trace. Reading uses find directly and is open to
  // others.
  const mine = (asked: Asked) => {
    const found = find(asked)
    if (found.comment.author !== asked.viewer)
      throw new Refusal(403, 'You do not have permission to change this comment.')
    asked.forge.touch(found.pull)
    return found
  }
  return {
    read: (asked: Asked): Answer => {
      const { pull, comment } = find(asked)
      return { body: commentRecord(asked, pull, comment, prefix) }
    },
    edit: (asked: Asked): Answer => {
      const { pull, comment } = mine(asked)
      comment.body = asked.body.body as string
      return { body: commentRecord(asked, pull, comment, prefix) }
    },
    // Removes a comment wherever it is referenced.
    remove: (asked: Asked): Answer => {
      const found = mine(asked)
      const { pull, comment } = found
      // Compares by identity, so the lookup has to return the stored object itself. For a review
      // comment in a thread, the work is done by the next step.
      pull.events = pull.events.filter(event => event.comment !== comment)
      if ('thread' in found && found.thread) {
        found.thread.comments = found.thread.comments.filter(known => known !== comment)
        // A thread lives as long as it has comments: deleting the only one removes the thread,
        // deleting one of two keeps it.
        pull.threads = pull.threads.filter(thread => thread.comments.length)
      }
      return { status: 204 }
    },
  }
}
const talk = editComment('issueComment', 'IC')
const lines = editComment('reviewComment', 'PRRC')

/**
 * A missing list counts as empty, so a request that names nobody changes nothing.
 */
const logins = (value: Json | undefined) => (value ?? []) as string[]
const REPO = '/repos/{owner}/{repo}'
const PULL = `${REPO}/pulls/{pull_number}`

/**
 * The names in braces are the keys under which handlers read params, so renaming one in a path
 * means renaming it in its handler.
 */
export const restAnswers: Record<string, (asked: Asked) => Answer | Promise<Answer>> = {
  'GET /user': ({ forge, viewer }) => ({ body: { ...person(forge, viewer), name: `${viewer} the Great` } }),
  'GET /user/repos': ({ forge, query }) => ({
    body: [...forge.repositories.values()]
      .slice(0, Number(query.get('per_page') ?? 30))
      .map(repo => repository(forge, repo)),
  }),
  'GET /search/repositories': ({ forge, query }) => {
    // Each word must occur in the full name, regardless of case, except qualifiers with a colon,
    // which are ignored. "API in:name" thus finds ann/api-server.
    const words = query.get('q')!.toLowerCase().split(' ')
    const found = [...forge.repositories.values()].filter(repo =>
      words.every(word => word.includes(':') || repo.fullName.toLowerCase().includes(word)),
    )
    return {
      body: {
        total_count: found.length,
        incomplete_results: false,
        items: found.map(repo => ({ ...repository(forge, repo), score: 1 })),
      },
    }
  },
  [`GET ${REPO}`]: ({ forge, repo }) => ({ body: repository(forge, repo) }),
  // The parameter includes the namespace: heads/topic becomes refs/heads/topic. The existence
  // check comes first to answer a missing branch with 422.
  [`DELETE ${REPO}/git/refs/{ref}`]: async ({ repo, params }) => {
    const ref = `refs/${params.ref}`
    if (!(await repo.git.shaOf(ref))) throw new Refusal(422, 'Reference does not exist')
    await repo.git.git('update-ref', '-d', ref)
    return { status: 204 }
  },
  // The viewer becomes the author; a body can't name someone else.
  [`POST ${REPO}/pulls`]: async asked => {
    const { title, body, base, head, draft } = asked.body as Record<string, string> & { draft?: boolean }
    const author = asked.viewer
    const wanted = { title: title!, body, base: base!, head: head!, draft, author }
    return { status: 201, body: pullRecord(asked, await asked.forge.openPull(asked.repo, wanted)) }
  },
  [`PATCH ${PULL}`]: asked => {
    const { forge, pull, body, viewer } = asked
    const { title, state, base } = body
    // The event has to be recorded before the new values are assigned below, since it reads the
    // old title from the record. Sending the same title again creates no event.
    if (title && title !== pull.title)
      forge.touch(pull, 'RenamedTitleEvent', viewer, { previousTitle: pull.title, currentTitle: title })
    if (state && state !== pull.state)
      forge.touch(pull, state === 'open' ? 'ReopenedEvent' : 'ClosedEvent', viewer)
    if (base && !asked.repo.heads.has(base as string))
      throw new Refusal(422, 'Validation Failed', {
        errors: [{ resource: 'PullRequest', field: 'base', code: 'invalid' }],
      })
    // Copies the keys of the request straight onto the record, which works for title, body, state
    // and base because both sides name them alike.
    Object.assign(pull, body)
    forge.touch(pull)
    return { body: pullRecord(asked, pull) }
  },
  // The forge performs the merge and its checks; this handler only renames the fields and reports
  // the resulting commit.
  [`PUT ${PULL}/merge`]: async ({ forge, repo, pull, viewer, body }) => {
    const sha = await forge.merge(repo, pull, viewer, {
      sha: body.sha as string | undefined,
      method: body.merge_method as MergeMethod | undefined,
      title: body.commit_title as string | undefined,
      message: body.commit_message as string | undefined,
    })
    return { body: { sha, merged: true, message: 'Pull Request successfully merged' } }
  },
  [`POST ${PULL}/comments`]: async asked => {
    const { path, line, side, start_line: startLine, start_side: startSide, body, commit_id } = asked.body
    // The cast switches off type checking, so these names must be kept in step with the draft type
    // by hand.
    const draft = { path, line, side, startLine, startSide, body } as never
    const { forge, repo, pull, viewer } = asked
    const comment = await forge.addThread(repo, pull, viewer, draft, commit_id as string)
    return { status: 201, body: commentRecord(asked, pull, comment, 'PRRC') }
  },
  // The id may belong to any comment of a thread. The reply goes to the thread that contains it,
  // not below that single comment.
  [`POST ${PULL}/comments/{comment_id}/replies`]: asked => {
    const { forge, repo, pull, viewer, params } = asked
    const found = forge.findComment(repo, params.comment_id!, 'reviewComment')
    const thread = 'thread' in found ? found.thread! : undefined
    const comment = forge.addReply(repo, pull, thread!, viewer, asked.body.body as string)
    return { status: 201, body: commentRecord(asked, pull, comment, 'PRRC') }
  },
  [`GET ${REPO}/pulls/comments/{comment_id}`]: lines.read,
  [`PATCH ${REPO}/pulls/comments/{comment_id}`]: lines.edit,
  [`DELETE ${REPO}/pulls/comments/{comment_id}`]: lines.remove,
  [`GET ${REPO}/issues/comments/{comment_id}`]: talk.read,
  [`PATCH ${REPO}/issues/comments/{comment_id}`]: talk.edit,
  [`DELETE ${REPO}/issues/comments/{comment_id}`]: talk.remove,
  // The API treats a pull request as an issue, so its conversation is reached by an issue path
  // although the handler works on the pull request.
  [`POST ${REPO}/issues/{issue_number}/comments`]: asked => {
    const { forge, repo, pull, viewer } = asked
    const comment = forge.addComment(repo, pull, viewer, asked.body.body as string)
    return { status: 201, body: commentRecord(asked, pull, comment, 'IC') }
  },
  // Each login is checked right before it is added, so if the second of two is refused, the first
  // has already been requested.
  [`POST ${PULL}/requested_reviewers`]: asked => {
    const { forge, repo, pull, viewer, body } = asked
    for (const login of logins(body.reviewers)) {
      if (login === pull.author)
        throw new Refusal(422, 'Review cannot be requested from pull request author.')
      if (!repo.people.includes(login))
        throw new Refusal(
          422,
          'Reviews may only be requested from collaborators. One or more of the users or teams you specified is not a collaborator of the repository.',
        )
      // A repeated request doesn't list the reviewer twice but still records an event, as when
      // someone is asked for another review.
      if (!pull.reviewers.includes(login)) pull.reviewers.push(login)
      forge.touch(pull, 'ReviewRequestedEvent', viewer, { reviewer: login })
    }
    return { status: 201, body: pullRecord(asked, pull) }
  },
  [`DELETE ${PULL}/requested_reviewers`]: asked => {
    const { forge, pull, viewer, body } = asked
    const gone = logins(body.reviewers)
    // Logins that weren't requested are skipped by the filter, yet the loop below records an event
    // for each login named in the request.
    pull.reviewers = pull.reviewers.filter(login => !gone.includes(login))
    for (const login of gone) forge.touch(pull, 'ReviewRequestRemovedEvent', viewer, { reviewer: login })
    return { body: pullRecord(asked, pull) }
  },
  // Unlike reviewers, assignees aren't checked against the people of the repository, and the
  // author may be assigned.
  [`POST ${REPO}/issues/{issue_number}/assignees`]: asked => {
    const { forge, pull, viewer, body } = asked
    for (const login of logins(body.assignees)) {
      if (!pull.assignees.includes(login)) pull.assignees.push(login)
      forge.touch(pull, 'AssignedEvent', viewer, { login })
    }
    return { status: 201, body: pullRecord(asked, pull) }
  },
  [`DELETE ${REPO}/issues/{issue_number}/assignees`]: asked => {
    const { forge, pull, viewer, body } = asked
    const gone = logins(body.assignees)
    pull.assignees = pull.assignees.filter(login => !gone.includes(login))
    for (const login of gone) forge.touch(pull, 'UnassignedEvent', viewer, { login })
    return { body: pullRecord(asked, pull) }
  },
  // Searches the checks of all commits, since the path names just the check and not its commit.
  [`POST ${REPO}/check-runs/{check_run_id}/rerequest`]: ({ repo, params }) => {
    const check = [...repo.checks.values()].flat().find(known => known.id === Number(params.check_run_id))
    if (!check) throw new Refusal(404, 'Not Found')
    // Changes the stored check in place, so its commit's summary follows. Clearing the conclusion
    // matters: a leftover FAILURE would outweigh the QUEUED status.
    Object.assign(check, { status: 'QUEUED', conclusion: null })
    return { status: 201, body: {} }
  },
  // Resets just the failed jobs. In a run with one SUCCESS and one FAILURE, the first keeps its
  // result and the second is queued again. A run without failures is accepted and left alone; an
  // unknown run gives 404.
  [`POST ${REPO}/actions/runs/{run_id}/rerun-failed-jobs`]: ({ repo, params }) => {
    const checks = [...repo.checks.values()].flat().filter(known => known.runId === Number(params.run_id))
    if (!checks.length) throw new Refusal(404, 'Not Found')
    for (const check of checks)
      if (check.conclusion === 'FAILURE') Object.assign(check, { status: 'QUEUED', conclusion: null })
    return { status: 201, body: {} }
  },
}
