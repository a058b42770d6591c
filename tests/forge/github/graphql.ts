/*
 * Turns the records held by a forge object into GraphQL nodes and runs queries and mutations
 * against a schema read from disk. The executor walks plain objects: a value is returned as it
 * stands, while a function is called with the field's arguments and the viewer's context, so
 * costly git work waits until a query asks for it. Mutations change the same shared records that
 * queries read, then build a fresh node from them. Parsed queries are kept for reuse, and errors
 * that point to a bad query or a broken node are collected in the forge's fault list.
 */
import { readFileSync } from 'node:fs'
import { buildSchema, type DocumentNode, execute, type GraphQLError, parse, validate } from 'graphql'
import type { Refusal } from '../forge-server.ts'
import type { MergeMethod } from '../git-server.ts'
import type { GitHubForge, ThreadDraft } from './github-forge.ts'
import type { Check, Comment, Pull, Reaction, Repository, Thread, TimelineEvent } from './records.ts'

/**
 * An omitted argument arrives as undefined and an explicit null as null, so the code has to treat
 * both as absent.
 */
interface PageArguments {
  first?: number | null
  last?: number | null
  after?: string | null
  before?: string | null
}
/**
 * Passed to execute for each request. Node functions get it as their second argument, which lets
 * one node builder serve different viewers.
 */
interface Context {
  viewer: string
}

/** Pagination as on GitHub: a page size is required and at most 100. */
function connection<T>(list: readonly T[], { first, last, after, before }: PageArguments) {
  // If both sizes are given, `first` wins here and in the choice of direction below.
  const size = first ?? last
  // Queries that only count need no page size.
  if (size === undefined || size === null) {
    // These are functions so that the error is raised only when a query really selects nodes or
    // pageInfo. Callers that post-process a page must therefore check whether nodes is an array
    // first.
    const refuse = () => {
      throw new Error('You must provide a `first` or `last` value to properly paginate the connection.')
    }
    return { totalCount: list.length, nodes: refuse, pageInfo: refuse }
  }
  if (size > 100)
    throw new Error(
      `Requesting ${size} records on the connection exceeds the \`first\` limit of 100 records.`,
    )
  // A cursor is the base64 form of a plain offset into the list. Going forward, the end cursor is
  // the index of the next item; going backward, the start cursor is the exclusive end of the
  // previous page. Cursors shift in meaning if the list changes between two requests.
  const start = after ? Number(atob(after)) : 0
  const end = before ? Number(atob(before)) : list.length
  // With 25 items, first 10 after offset 20 gives 20 to 25 and no next page. Last 10 gives 15 to
  // 25, and asking again before offset 15 gives 5 to 15. The max and min keep a short final page
  // inside the bounds.
  const from = first ? start : Math.max(start, end - size)
  const to = first ? Math.min(end, start + size) : end
  return {
    nodes: list.slice(from, to),
    totalCount: list.length,
    pageInfo: {
      hasNextPage: to < list.length,
      hasPreviousPage: from > 0,
      startCursor: btoa(String(from)),
      endCursor: btoa(String(to)),
    },
  }
}
/**
 * A list field waiting for its arguments. The executor calls it with what the query passed, so the
 * page size is checked per field.
 */
type Paged = (given: PageArguments) => unknown
const paged =
  <T>(list: readonly T[]): Paged =>
  given =>
    connection(list, given)

/**
 * Adds the search text that the label and user lists of a repository accept beside the page
 * arguments.
 */
type Searched = Parameters<Paged>[0] & { query?: string | null }
/**
 * Matches a part of the name regardless of case, so "UG" finds "bug".
 */
const isFound = (name: string, { query }: Searched) =>
  name.toLowerCase().includes((query ?? '').toLowerCase())

/**
 * The order here is the order of the groups in each answer. A reaction with a content that isn't
 * listed would not show up in any group.
 */
const REACTIONS = ['THUMBS_UP', 'THUMBS_DOWN', 'LAUGH', 'HOORAY', 'CONFUSED', 'HEART', 'ROCKET', 'EYES']

interface Question {
  query: string
  variables: Record<string, unknown>
}
/**
 * Holds the fields of the different mutation inputs in one type. A handler may read just those
 * that its own mutation declares in the schema, even though several are typed as required here.
 */
interface Input {
  pullRequestId: string
  threadId: string
  subjectId: string
  labelableId: string
  labelIds: string[]
  content: string
  path: string
  event: string
  body?: string | null
  commitOID?: string
  expectedHeadOid?: string
  mergeMethod?: string
  threads?: ThreadDraft[]
}

/** Answers GraphQL queries with the published schema. */
export function createGraphql(forge: GitHubForge, schemaFile: string) {
  // Built once per forge. A schema built from text has no resolvers of its own, so fields are read
  // from the properties of the objects below, and their names must match the schema exactly.
  const schema = buildSchema(readFileSync(schemaFile, 'utf8'))
  // A missing login becomes null, which is what optional people such as mergedBy need while nobody
  // has merged.
  const actor = (login?: string) =>
    login ? { __typename: 'User', login, avatarUrl: `${forge.base}/avatars/${login}` } : null
  // The id must come from the forge, because the label mutations receive it back and look it up
  // among the forge's nodes. A name that the repository doesn't list still gets a node, with a
  // default color.
  const label = (repo: Repository, name: string) => ({
    id: forge.noteLabel(repo, name),
    name,
    color: repo.labels.find(known => known.name === name)?.color ?? 'ededed',
  })
  // Gives a group for each known content even if nobody used it, so clients see empty groups
  // rather than missing ones.
  const reactionGroups = (list: readonly Reaction[]) =>
    REACTIONS.map(content => {
      const given = list.filter(reaction => reaction.content === content)
      return {
        content,
        // Has to be a function, as the viewer is known only from the request's context.
        viewerHasReacted: (_: unknown, { viewer }: Context) => given.some(({ login }) => login === viewer),
        reactors: paged(given.map(({ login }) => actor(login))),
      }
    })
  const webOf = (repo: Repository, pull: Pull) => `${forge.base}/${repo.fullName}/pull/${pull.number}`

  // The type decides both the id prefix and the anchor in the URL: comment 7 becomes IC_7 with
  // #issuecomment-7 in the conversation, or PRRC_7 with #discussion_r7 in a review thread.
  const commentNode = (repo: Repository, pull: Pull, comment: Comment, type: string) => ({
    __typename: type,
    id: `${type === 'IssueComment' ? 'IC' : 'PRRC'}_${comment.id}`,
    fullDatabaseId: String(comment.id),
    state: comment.isDraft ? 'PENDING' : 'SUBMITTED',
    body: comment.body,
    author: actor(comment.author),
    createdAt: comment.createdAt,
    url: `${webOf(repo, pull)}#${type === 'IssueComment' ? 'issuecomment-' : 'discussion_r'}${comment.id}`,
    reactionGroups: reactionGroups(comment.reactions),
  })
  // Computes where a thread stands now from where it was written. The stored record keeps its
  // original line; the current one is worked out anew on each request, so a push needs no update
  // of the threads.
  async function threadNode(repo: Repository, pull: Pull, thread: Thread) {
    const base = forge.baseSha(repo, pull)
    // A comment on the left side refers to the old text, so its line is followed from the base
    // commit of that time to today's merge base. On the right side it is followed from the
    // commented commit to the current head.
    const [from, to] =
      thread.side === 'LEFT'
        ? [thread.baseCommit, await repo.git.mergeBase(base, pull.headSha)]
        : [thread.commitId, pull.headSha]
    // Null means that the line can't be found in the newer commit. The thread then counts as
    // outdated and loses its start line too, while originalLine still tells where it was.
    const line = await repo.git.moveLine(from, to, thread.path, thread.line)
    return {
      __typename: 'PullRequestReviewThread',
      id: thread.nodeId,
      path: thread.path,
      line,
      originalLine: thread.line,
      startLine: line === null ? null : (thread.startLine ?? null),
      diffSide: thread.side,
      isOutdated: line === null,
      isResolved: thread.resolved,
      viewerCanResolve: !thread.resolved,
      viewerCanUnresolve: thread.resolved,
      comments: paged(
        thread.comments.map(comment => commentNode(repo, pull, comment, 'PullRequestReviewComment')),
      ),
    }
  }
  // A check with a run id poses as a job of GitHub Actions; one without is shown as coming from
  // another app with a details page elsewhere. The times are fixed, so a completed check took 90
  // seconds.
  const checkNode = (repo: Repository, check: Check) => ({
    __typename: 'CheckRun',
    name: check.name,
    status: check.status,
    conclusion: check.conclusion,
    url: `${forge.base}/${repo.fullName}/runs/${check.id}`,
    detailsUrl: check.runId
      ? `${forge.base}/${repo.fullName}/actions/runs/${check.runId}/job/${check.id}`
      : `${forge.base}/elsewhere/${check.id}`,
    startedAt: '2026-01-01T10:00:00Z',
    completedAt: check.status === 'COMPLETED' ? '2026-01-01T10:01:30Z' : null,
    isRequired: check.required,
    checkSuite: {
      app: check.runId
        ? { slug: 'github-actions', name: 'GitHub Actions' }
        : { slug: 'inspector', name: 'Inspector' },
      workflowRun: null,
    },
  })
  // Sums up the checks of one commit, or gives null if it has none, which differs from a success.
  function rollup(repo: Repository, sha: string) {
    const checks = repo.checks.get(sha)
    if (!checks?.length) return null
    // A failure outweighs a check that is still running: one FAILURE and one QUEUED give FAILURE.
    // A re-run must therefore clear the conclusion, or the state would stay at FAILURE.
    const isFailing = checks.some(({ conclusion }) => conclusion === 'FAILURE')
    const isRunning = checks.some(({ status }) => status !== 'COMPLETED')
    return {
      state: isFailing ? 'FAILURE' : isRunning ? 'PENDING' : 'SUCCESS',
      contexts: paged(checks.map(check => checkNode(repo, check))),
    }
  }

  // Comments and reviews carry their own record and are handled first; what remains is a plain
  // event whose type is the GraphQL type name. The index makes the ids of plain events unique
  // within a pull request, which holds as long as events are appended and not removed.
  function eventNode(repo: Repository, pull: Pull, event: TimelineEvent, index: number) {
    if (event.comment) return commentNode(repo, pull, event.comment, 'IssueComment')
    if (event.review) {
      const { id, body, state, submittedAt } = event.review
      const url = `${webOf(repo, pull)}#pullrequestreview-${id}`
      return {
        __typename: 'PullRequestReview',
        id: `PRR_${id}`,
        fullDatabaseId: String(id),
        body,
        state,
        submittedAt,
        createdAt: submittedAt,
        url,
        author: actor(event.actor),
      }
    }
    // These three hold bare logins or names that must become nodes. The rest, such as
    // previousTitle and currentTitle of a rename, already bear the names of the schema and are
    // spread into the node last.
    const { reviewer, login, labelName, ...fields } = event.fields ?? {}
    return {
      __typename: event.type,
      id: `EV_${pull.id}_${index}`,
      createdAt: event.createdAt,
      actor: actor(event.actor),
      url: webOf(repo, pull),
      requestedReviewer: actor(reviewer as string),
      assignee: actor(login as string),
      label: labelName ? label(repo, labelName as string) : null,
      ...fields,
    }
  }
  async function timeline(repo: Repository, pull: Pull) {
    // Starting at the merge base leaves out commits that exist only on the base branch.
    const range = `${await repo.git.mergeBase(forge.baseSha(repo, pull), pull.headSha)}..${pull.headSha}`
    // Oldest commit first, one per line, with NUL between the fields, since a commit subject may
    // hold any ordinary separator but not that byte.
    const log = await repo.git.git('log', '--reverse', '--format=%H%x00%s%x00%an%x00%cI', range)
    const commits = log
      .split('\n')
      .filter(Boolean)
      .map(line => {
        const [oid, messageHeadline, name, committedDate] = line.split('\0')
        return {
          __typename: 'PullRequestCommit',
          id: `PRC_${oid}`,
          url: `${webOf(repo, pull)}/commits/${oid}`,
          commit: { oid, messageHeadline, committedDate, author: { name } },
        }
      })
    // Commits come before the other events and aren't merged with them by date. A client that
    // wants one chronology has to sort by itself.
    return [...commits, ...pull.events.map((event, i) => eventNode(repo, pull, event, i))]
  }

  // The record of a merged pull request has only open or closed as its state, so the merged flag
  // is asked first.
  const stateOf = (pull: Pull) => (pull.merged ? 'MERGED' : pull.state.toUpperCase())
  // Derives the decision from the latest verdict of each reviewer.
  function decisionOf(pull: Pull) {
    // Later entries replace earlier ones of the same author, which relies on reviews being stored
    // in the order they were sent. Plain comments are left out first, so approving and then
    // commenting still counts as an approval.
    const last = new Map(
      pull.reviews.filter(({ state }) => state !== 'COMMENTED').map(({ author, state }) => [author, state]),
    )
    const states = [...last.values()]
    if (states.includes('CHANGES_REQUESTED')) return 'CHANGES_REQUESTED'
    if (states.includes('APPROVED')) return 'APPROVED'
    // Without a verdict, the decision depends on requested users; requested teams don't count
    // here.
    return pull.reviewers.length ? 'REVIEW_REQUIRED' : null
  }
  // Finds phrases such as "Fixes #12" or "closed #3" in the description, in any case. Numbers
  // without a known issue are dropped by returning an empty list to flatMap.
  const closing = (repo: Repository, pull: Pull) =>
    [...pull.body.matchAll(/(?:close[sd]?|fix(?:e[sd])?|resolve[sd]?) #(\d+)/gi)].flatMap(([, digits]) => {
      const number = Number(digits)
      const issue = repo.issues.get(number)
      const url = `${forge.base}/${repo.fullName}/issues/${number}`
      return issue ? [{ number, ...issue, url, repository: () => repositoryNode(repo) }] : []
    })

  // Builds the node of a pull request. Plain values are read at once, so the node has to be built
  // after a mutation has changed the record; fields that need git or other nodes are functions.
  function pullNode(repo: Repository, pull: Pull): object {
    // Not cached: each field that uses it asks git again, and thus sees the present head.
    const files = () => repo.git.files(forge.baseSha(repo, pull), pull.headSha)
    const count = (key: 'additions' | 'deletions') => async () =>
      (await files()).reduce((sum, file) => sum + file[key], 0)
    return {
      __typename: 'PullRequest',
      id: pull.nodeId,
      number: pull.number,
      title: pull.title,
      body: pull.body,
      state: stateOf(pull),
      isDraft: pull.draft,
      merged: pull.merged,
      mergedAt: pull.mergedAt,
      closedAt: pull.closedAt,
      createdAt: pull.createdAt,
      updatedAt: pull.updatedAt,
      url: webOf(repo, pull),
      author: actor(pull.author),
      mergedBy: actor(pull.mergedBy),
      isCrossRepository: pull.headRepo !== repo,
      maintainerCanModify: pull.maintainerCanModify,
      headRefName: pull.head,
      baseRefName: pull.base,
      headRefOid: pull.headSha,
      baseRefOid: forge.baseSha(repo, pull),
      // Being functions, these end the mutual recursion of pullNode and repositoryNode; built
      // eagerly, the two would call each other without end.
      headRepository: () => repositoryNode(pull.headRepo),
      repository: () => repositoryNode(repo),
      milestone: null,
      autoMergeRequest: pull.autoMerge && {
        mergeMethod: pull.autoMerge.method,
        enabledBy: actor(pull.autoMerge.enabledBy),
      },
      labels: paged(pull.labels.map(name => label(repo, name))),
      assignees: paged(pull.assignees.map(actor)),
      reviewRequests: paged([
        ...pull.reviewers.map(login => ({ requestedReviewer: actor(login) })),
        ...pull.teams.map(name => ({ requestedReviewer: { __typename: 'Team', name } })),
      ]),
      reviewDecision: decisionOf(pull),
      closingIssuesReferences: paged(closing(repo, pull)),
      reactionGroups: reactionGroups(pull.reactions),
      // Pages the raw records first and only then follows their lines through git, so threads
      // outside the page cost nothing. If no page size was given, nodes is a function and the page
      // is passed on for its count.
      reviewThreads: async (given: PageArguments) => {
        const page = connection(pull.threads, given)
        if (typeof page.nodes === 'function') return page
        return { ...page, nodes: page.nodes.map(thread => threadNode(repo, pull, thread)) }
      },
      timelineItems: async (given: PageArguments) => connection(await timeline(repo, pull), given),
      totalCommentsCount:
        pull.events.filter(({ comment }) => comment).length +
        pull.threads.reduce((sum, { comments }) => sum + comments.length, 0),
      // Translates the finer merge state: DIRTY is a conflict, UNKNOWN stays, and other states
      // count as mergeable. BLOCKED thus gives MERGEABLE, as missing approvals or checks are not a
      // conflict.
      mergeable: async () => {
        const state = await forge.mergeState(repo, pull)
        return { DIRTY: 'CONFLICTING', UNKNOWN: 'UNKNOWN' }[state] ?? 'MERGEABLE'
      },
      mergeStateStatus: () => forge.mergeState(repo, pull),
      statusCheckRollup: () => rollup(repo, pull.headSha),
      additions: count('additions'),
      deletions: count('deletions'),
      changedFiles: async () => (await files()).length,
      // Works out the viewed state per viewer. It covers the whole list before paging, because
      // connection needs finished items.
      files: async (given: PageArguments, { viewer }: Context) => {
        const nodes = (await files()).map(async ({ path }) => {
          const seen = pull.viewed.get(`${viewer} ${path}`)
          if (!seen) return { path, viewerViewedState: 'UNVIEWED' }
          // Compares the commit at which the viewer ticked the file with the current head. If the
          // file is among the changes, the tick is DISMISSED; pushes that touch other files leave
          // it VIEWED.
          const since = await repo.git.files(seen, pull.headSha)
          const isChanged = since.some(file => file.path === path)
          return { path, viewerViewedState: isChanged ? 'DISMISSED' : 'VIEWED' }
        })
        return connection(await Promise.all(nodes), given)
      },
      // Offers just the number of commits; the nodes stay empty whatever page is asked for. The
      // spread must come first, or the zero count of the empty list would win.
      commits: async (given: PageArguments) => {
        const base = await repo.git.mergeBase(forge.baseSha(repo, pull), pull.headSha)
        const total = await repo.git.countCommits(base, pull.headSha)
        return { ...connection([], given), totalCount: total }
      },
      viewerCanUpdate: true,
      viewerCanLabel: true,
      viewerCanDeleteHeadRef: pull.merged && pull.headRepo === repo,
      // The cheap conditions come first, so the merge state is computed only if they hold. A pull
      // request that could merge right now isn't BLOCKED and so doesn't offer auto-merge.
      viewerCanEnableAutoMerge: async () =>
        repo.autoMerge &&
        pull.state === 'open' &&
        !pull.autoMerge &&
        (await forge.mergeState(repo, pull)) === 'BLOCKED',
      viewerCanDisableAutoMerge: !!pull.autoMerge,
      isMergeQueueEnabled: repo.mergeQueue,
      isInMergeQueue: pull.queued,
    }
  }
  const repositoryNode = (repo: Repository): object => ({
    __typename: 'Repository',
    nameWithOwner: repo.fullName,
    url: `${forge.base}/${repo.fullName}`,
    viewerPermission: (_: unknown, { viewer }: Context) => (repo.people.includes(viewer) ? 'WRITE' : 'READ'),
    mergeCommitAllowed: true,
    squashMergeAllowed: true,
    rebaseMergeAllowed: true,
    deleteBranchOnMerge: repo.deleteBranchOnMerge,
    viewerDefaultMergeMethod: 'MERGE',
    defaultBranchRef: { name: 'main' },
    labels: (given: Searched) =>
      paged(repo.labels.filter(({ name }) => isFound(name, given)).map(({ name }) => label(repo, name)))(
        given,
      ),
    assignableUsers: (given: Searched) =>
      paged(repo.people.filter(login => isFound(login, given)).map(actor))(given),
    pullRequest: ({ number }: { number: number }) => {
      const pull = repo.pulls.get(number)
      if (!pull) throw new Error(`Could not resolve to a PullRequest with the number of ${number}.`)
      return pullNode(repo, pull)
    },
    // Takes headRefName out of the arguments and leaves the rest for paging. A Map keeps insertion
    // order, so reversing lists the pull requests added last first.
    pullRequests: ({ headRefName, ...given }: PageArguments & { headRefName?: string }) => {
      const found = [...repo.pulls.values()].filter(pull => !headRefName || pull.head === headRefName)
      return connection(
        found.toReversed().map(pull => pullNode(repo, pull)),
        given,
      )
    },
    // Reads the checks of any commit the repository knows, not just the head of a pull request.
    object: async ({ oid }: { oid: string }) =>
      (await repo.git.shaOf(oid)) && {
        __typename: 'Commit',
        oid,
        statusCheckRollup: () => rollup(repo, oid),
      },
  })

  // Looks up a global id and narrows its type. An id of another kind is refused like an unknown
  // one, so a thread id can't be used where a pull request is expected.
  const nodeOf = <K extends string>(id: string, kind: K) => {
    const found = forge.nodes.get(id)
    if (found?.kind !== kind) throw new Error(`Could not resolve to a node with the global id of '${id}'`)
    return found as Extract<typeof found, { kind: K }>
  }
  type Change = (input: Input, viewer: string) => unknown
  // Wraps a change whose answer is the pull request. The change is awaited before the node is
  // built, as otherwise the answer would show the old values.
  const answerPull =
    (change: (found: { repo: Repository; pull: Pull }, input: Input, viewer: string) => unknown): Change =>
    async (input, viewer) => {
      const found = nodeOf(input.pullRequestId, 'pull')
      await change(found, input, viewer)
      return { pullRequest: pullNode(found.repo, found.pull) }
    }
  const setResolved =
    (resolved: boolean): Change =>
    async ({ threadId }) => {
      const { repo, pull, thread } = nodeOf(threadId, 'thread')
      thread.resolved = resolved
      return { thread: await threadNode(repo, pull, thread) }
    }
  // Adds or withdraws a reaction on a pull request or a comment, the two kinds of node that have
  // reactions here.
  const setReaction =
    (isGiven: boolean): Change =>
    ({ subjectId, content }, login) => {
      const found = forge.nodes.get(subjectId)
      const subject =
        found?.kind === 'pull' ? found.pull : found?.kind === 'comment' ? found.comment : undefined
      if (!subject) throw new Error(`Could not resolve to a node with the global id of '${subjectId}'`)
      // Removing the viewer's same reaction first makes both directions repeatable: adding HEART
      // twice leaves one, and removing an absent one changes nothing.
      const others = subject.reactions.filter(known => known.login !== login || known.content !== content)
      subject.reactions = isGiven ? [...others, { login, content }] : others
      return { reactionGroups: reactionGroups(subject.reactions) }
    }
  const setLabels =
    (isAdded: boolean): Change =>
    ({ labelableId, labelIds }, viewer) => {
      const { pull } = nodeOf(labelableId, 'pull')
      for (const id of labelIds) {
        const { name } = nodeOf(id, 'label')
        // Taken out before it is added, so a label never appears twice: adding b to [a, b] gives
        // [a] and then [a, b] again.
        pull.labels = pull.labels.filter(known => known !== name)
        if (isAdded) pull.labels.push(name)
        forge.touch(pull, isAdded ? 'LabeledEvent' : 'UnlabeledEvent', viewer, { labelName: name })
      }
      return { labelable: pullNode(nodeOf(labelableId, 'pull').repo, pull) }
    }

  // The keys are the mutation names of the schema, since these entries end up in the root value.
  const changes: Record<string, Change> = {
    resolveReviewThread: setResolved(true),
    unresolveReviewThread: setResolved(false),
    addReaction: setReaction(true),
    removeReaction: setReaction(false),
    addLabelsToLabelable: setLabels(true),
    removeLabelsFromLabelable: setLabels(false),
    addPullRequestReview: async ({ pullRequestId, commitOID, event, body, threads }, viewer) => {
      const { repo, pull } = nodeOf(pullRequestId, 'pull')
      const wanted = { event, body, threads, commitId: commitOID }
      const review = await forge.submitReview(repo, pull, viewer, wanted)
      return { pullRequestReview: { id: `PRR_${review.id}` } }
    },
    markPullRequestReadyForReview: answerPull(({ pull }, _, viewer) => {
      pull.draft = false
      forge.touch(pull, 'ReadyForReviewEvent', viewer)
    }),
    convertPullRequestToDraft: answerPull(({ pull }, _, viewer) => {
      pull.draft = true
      forge.touch(pull, 'ConvertToDraftEvent', viewer)
    }),
    enablePullRequestAutoMerge: answerPull(async ({ repo, pull }, { mergeMethod = 'MERGE' }, viewer) => {
      // Auto-merge is for waiting on requirements; a pull request without open ones is refused and
      // has to be merged directly.
      if ((await forge.mergeState(repo, pull)) === 'CLEAN') throw new Error('Pull request is in clean status')
      pull.autoMerge = { method: mergeMethod as MergeMethod, enabledBy: viewer }
    }),
    disablePullRequestAutoMerge: answerPull(({ pull }) => {
      pull.autoMerge = undefined
    }),
    // The expected head protects against queueing commits the viewer hasn't seen. It is optional,
    // and without it the current head is accepted.
    enqueuePullRequest: ({ pullRequestId, expectedHeadOid }) => {
      const { pull } = nodeOf(pullRequestId, 'pull')
      if (expectedHeadOid && expectedHeadOid !== pull.headSha)
        throw new Error('Head branch was modified. Review and try the merge again.')
      pull.queued = true
      return { mergeQueueEntry: { id: `MQE_${pull.id}` } }
    },
    markFileAsViewed: answerPull(({ pull }, { path }, viewer) =>
      pull.viewed.set(`${viewer} ${path}`, pull.headSha),
    ),
    unmarkFileAsViewed: answerPull(({ pull }, { path }, viewer) => pull.viewed.delete(`${viewer} ${path}`)),
  }

  function search({ query, ...given }: PageArguments & { query: string }, { viewer }: Context) {
    const word = (name: string) =>
      new RegExp(`(?:^|\\s)${name}:(\\S+)`).exec(query)?.[1]?.replace('@me', viewer)
    // Unlike everything else, a search doesn't find a repository by its former name.
    const isWanted = ({ fullName }: Repository) => fullName.toLowerCase() === word('repo')?.toLowerCase()
    const repo = [...forge.repositories.values()].find(isWanted)
    if (!repo) return connection([], given)
    // A qualifier that is absent restricts nothing; those present must hold together.
    const fits = (pull: Pull) =>
      (!/is:open/.test(query) || pull.state === 'open') &&
      (!word('author') || pull.author === word('author')) &&
      (!word('assignee') || pull.assignees.includes(word('assignee')!)) &&
      (!word('review-requested') || pull.reviewers.includes(word('review-requested')!))
    const found = [...repo.pulls.values()].filter(fits)
    // Newest change first, as our queries request; a search returns at most a thousand results.
    const sorted = found.toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1) || b.number - a.number)
    // Cutting before paging limits the total count as well: 1200 matches are reported as 1000.
    const page = connection(sorted.slice(0, 1000), given)
    return Array.isArray(page.nodes)
      ? { ...page, nodes: page.nodes.map((pull: Pull) => pullNode(repo, pull)) }
      : page
  }
  // Serves as the root of both queries and mutations, so the names of the two must not collide.
  const rootValue = {
    viewer: (_: unknown, { viewer }: Context) => actor(viewer),
    search,
    repository: ({ owner, name }: { owner: string; name: string }) => {
      const repo = forge.repositories.get(`${owner}/${name}`.toLowerCase())
      if (!repo) throw new Error(`Could not resolve to a Repository with the name '${owner}/${name}'.`)
      return repositoryNode(repo)
    },
    // Gives null for an unknown id or a kind other than pull request and comment, whereas the
    // lookups by name or number throw.
    node: ({ id }: { id: string }) => {
      const found = forge.nodes.get(id)
      if (found?.kind === 'pull') return pullNode(found.repo, found.pull)
      if (found?.kind !== 'comment') return null
      const type = found.thread ? 'PullRequestReviewComment' : 'IssueComment'
      return commentNode(found.repo, found.pull, found.comment, type)
    },
    ...Object.fromEntries(
      Object.entries(changes).map(([name, change]) => [
        name,
        async ({ input }: { input: Input }, { viewer }: Context) => {
          try {
            return await change(input, viewer)
          } catch (error) {
            // Only the first error of a refusal is reported.
            const [first] = ((error as Refusal).more?.errors ?? []) as (string | { message: string })[]
            // The detail may be a bare string or an object with a message. If there is none, the
            // error's own message is used.
            const exact = typeof first === 'string' ? first : first?.message
            throw new Error(exact ?? (error as Error).message)
          }
        },
      ]),
    ),
  }

  // Keyed by the exact query text. Values that vary belong in the variables, or each variant is
  // parsed and validated anew.
  const known = new Map<string, { document?: DocumentNode; errors: readonly GraphQLError[] }>()
  // Text that can't be parsed makes parse throw, so nothing is stored and the promise is rejected.
  // Invalid but parsable queries are stored with their errors.
  return async function answer({ query, variables }: Question, viewer: string): Promise<object> {
    let question = known.get(query)
    if (!question) {
      const document = parse(query)
      question = { document, errors: validate(schema, document) }
      known.set(query, question)
    }
    // An invalid query is not executed. Its errors are recorded as faults each time it is asked,
    // also when it comes from the stored entries.
    if (question.errors.length) {
      forge.faults.push(...question.errors.map(error => `GraphQL: ${error.message}`))
      return { errors: question.errors }
    }
    // Errors thrown by the node functions don't reject here; execute gathers them in the result
    // beside the data that could be resolved.
    const result = await execute({
      schema,
      document: question.document!,
      rootValue,
      contextValue: { viewer },
      variableValues: variables,
    })
    for (const error of result.errors ?? [])
      // An error of this simulation or in our variables, not a refusal by the forge.
      if (/Cannot return null|cannot represent|must resolve|Variable "/.test(error.message))
        forge.faults.push(`GraphQL: ${error.path?.join('.') ?? ''} ${error.message}`)
    return result
  }
}
