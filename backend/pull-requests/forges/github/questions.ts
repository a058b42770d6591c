// All GraphQL queries for GitHub. `npm run forge:describe` checks them against GitHub's schema.

const PERSON = 'login avatarUrl'
/**
 * The total counts every reactor, however small the page is, so one entry per group is enough.
 */
const REACTIONS = 'reactionGroups { content viewerHasReacted reactors(first: 1) { totalCount } }'

/**
 * Shared by the lists, the facts and the branch query, and read by readSummary. It stands inside a
 * selection on a pull request, so it can hold only fields of that type. A field added here is
 * fetched for each pull request in a list too.
 */
const SUMMARY = `
  number title state isDraft merged url updatedAt headRefName isCrossRepository baseRefName additions deletions changedFiles
  reviewDecision mergeable totalCommentsCount author { ${PERSON} } repository { nameWithOwner }
  labels(first: 20) { nodes { name color } } statusCheckRollup { state }`

/**
 * Builds a query for any number of lists (`search0`, `search1`, …). A search in a repository without access finds nothing and
 * gives no error. So each repository is read as well (`repo0`, …), which gives one.
 */
export function listsQuestion(count: number, repositories: number): string {
  const range = (length: number) => Array.from({ length }, (_, i) => i)
  // Two searches and one repository declare search0, after0, search1, after1, owner0 and name0,
  // and the caller has to send its variables under these names. An after that is left null starts
  // that search at its first page. The page size, first, is shared by all searches.
  const names = [
    ...range(count).map(i => `$search${i}: String!, $after${i}: String`),
    ...range(repositories).map(i => `$owner${i}: String!, $name${i}: String!`),
  ]
  // The same field can't be asked twice with different arguments in one selection, so each search
  // and repository gets an alias. At least one search is needed: without one, $first and the
  // fragment would be unused, which GraphQL rejects. Zero repositories are fine. The search type
  // ISSUE covers issues as well as pull requests, and an issue would come back as an empty object.
  return `query Lists(${names.join(', ')}, $first: Int!) {
    ${range(repositories)
      .map(i => `repo${i}: repository(owner: $owner${i}, name: $name${i}) { nameWithOwner }`)
      .join('\n')}
    ${range(count)
      .map(
        i =>
          `search${i}: search(query: $search${i}, type: ISSUE, first: $first, after: $after${i}) { ...Found }`,
      )
      .join('\n')}
  }
  fragment Found on SearchResultItemConnection {
    pageInfo { hasNextPage endCursor } nodes { ... on PullRequest { ${SUMMARY} } }
  }`
}

/**
 * The parenthesis stays open so that a query can add variables of its own: FACTS closes it at
 * once, while TIMELINE first adds $before.
 */
const PULL = 'query Pull($owner: String!, $name: String!, $number: Int!'
/**
 * This opens the braces of the repository but not those of the pull request. Whoever uses it adds
 * the selection and then one more closing brace.
 */
const IN_PULL = 'repository(owner: $owner, name: $name) { pullRequest(number: $number)'

/**
 * Reads the repository's merge settings and the pull request in one request, for readFacts. Of
 * each thread only the first comment's state is needed, to tell a posted thread from a pending
 * one. Requested teams come back without a login, and readFacts leaves them out.
 */
export const FACTS = `${PULL}) {
  repository(owner: $owner, name: $name) {
    viewerPermission mergeCommitAllowed squashMergeAllowed rebaseMergeAllowed deleteBranchOnMerge viewerDefaultMergeMethod
    pullRequest(number: $number) {
      ${SUMMARY}
      id body headRefOid baseRefOid mergeStateStatus createdAt closedAt mergedAt
      headRepository { nameWithOwner url viewerPermission defaultBranchRef { name } }
      mergedBy { login } milestone { title url } commits(first: 1) { totalCount }
      reviewThreads(first: 100) { pageInfo { hasNextPage } nodes { isResolved comments(first: 1) { nodes { state } } } }
      reviewRequests(first: 100) { nodes { requestedReviewer { __typename ... on User { login } ... on Mannequin { login } ... on Bot { login } } } }
      assignees(first: 100) { nodes { login } }
      closingIssuesReferences(first: 25) { nodes { number title state url repository { nameWithOwner } } }
      autoMergeRequest { mergeMethod enabledBy { login } }
      viewerCanUpdate viewerCanLabel viewerCanDeleteHeadRef viewerCanEnableAutoMerge viewerCanDisableAutoMerge
      maintainerCanModify isMergeQueueEnabled isInMergeQueue
    }
  }
}`

/**
 * Events name an actor, while comments and reviews name an author. readTimelineItem accepts
 * either.
 */
const ACTOR = `createdAt actor { ${PERSON} }`
/**
 * Keeps other kinds of events from using up the 100 places of a page. A new kind needs an entry
 * here, a fragment in TIMELINE for its fields and a name in KINDS, or it is never sent, arrives
 * without details or is shown as 'other'.
 */
const TIMELINE_TYPES = [
  'ISSUE_COMMENT',
  'PULL_REQUEST_REVIEW',
  'PULL_REQUEST_COMMIT',
  'LABELED_EVENT',
  'UNLABELED_EVENT',
  'ASSIGNED_EVENT',
  'UNASSIGNED_EVENT',
  'REVIEW_REQUESTED_EVENT',
  'REVIEW_REQUEST_REMOVED_EVENT',
  'MERGED_EVENT',
  'CLOSED_EVENT',
  'REOPENED_EVENT',
  'HEAD_REF_FORCE_PUSHED_EVENT',
  'RENAMED_TITLE_EVENT',
  'MILESTONED_EVENT',
  'DEMILESTONED_EVENT',
  'CROSS_REFERENCED_EVENT',
  'READY_FOR_REVIEW_EVENT',
  'CONVERT_TO_DRAFT_EVENT',
]
const ASSIGNEE =
  'assignee { ... on User { login } ... on Bot { login } ... on Mannequin { login } ... on Organization { login } }'
/**
 * A team has no login, so its name gets an alias of its own. This lets the reader tell a requested
 * team from a requested person.
 */
const REVIEWER =
  'requestedReviewer { ... on User { login } ... on Bot { login } ... on Mannequin { login } ... on Team { teamName: name } }'
/**
 * The source is either an issue or a pull request, and GraphQL wants the fields spelled out for
 * each, so this text is inserted twice.
 */
const SOURCE = 'number url repository { nameWithOwner }'

/** Reads the conversation of a pull request, starting with its newest part. */
export const TIMELINE = `${PULL}, $before: String) {
  viewer { login }
  ${IN_PULL} { ${REACTIONS}
    timelineItems(last: 100, before: $before, itemTypes: [${TIMELINE_TYPES.join(', ')}]) {
      pageInfo { hasPreviousPage startCursor }
      nodes {
        __typename
        ... on IssueComment { id fullDatabaseId body url createdAt author { ${PERSON} } ${REACTIONS} }
        ... on PullRequestReview { id fullDatabaseId body url createdAt submittedAt reviewState: state author { ${PERSON} } }
        ... on PullRequestCommit { id url commit { oid messageHeadline committedDate author { name } } }
        ... on LabeledEvent { id ${ACTOR} label { name color } }
        ... on UnlabeledEvent { id ${ACTOR} label { name color } }
        ... on AssignedEvent { id ${ACTOR} ${ASSIGNEE} }
        ... on UnassignedEvent { id ${ACTOR} ${ASSIGNEE} }
        ... on ReviewRequestedEvent { id ${ACTOR} ${REVIEWER} }
        ... on ReviewRequestRemovedEvent { id ${ACTOR} ${REVIEWER} }
        ... on MergedEvent { id ${ACTOR} url }
        ... on ClosedEvent { id ${ACTOR} }
        ... on ReopenedEvent { id ${ACTOR} }
        ... on HeadRefForcePushedEvent { id ${ACTOR} }
        ... on RenamedTitleEvent { id ${ACTOR} previousTitle currentTitle }
        ... on MilestonedEvent { id ${ACTOR} milestoneTitle }
        ... on DemilestonedEvent { id ${ACTOR} milestoneTitle }
        ... on CrossReferencedEvent { id ${ACTOR} source { ... on Issue { ${SOURCE} } ... on PullRequest { ${SOURCE} } } }
        ... on ReadyForReviewEvent { id ${ACTOR} }
        ... on ConvertToDraftEvent { id ${ACTOR} }
      }
    }
  } }
}`

/**
 * The query around it must declare $after, which pages through the checks. The argument is put
 * into both kinds of check; if it is empty, isRequired is missing from the answer and readCheck
 * takes it as false.
 */
const checks = (required: string) => `statusCheckRollup { contexts(first: 100, after: $after) {
  pageInfo { hasNextPage endCursor }
  nodes {
    __typename
    ... on CheckRun { name status conclusion url detailsUrl startedAt completedAt ${required}
      checkSuite { app { slug name } workflowRun { databaseId } } }
    ... on StatusContext { context statusState: state targetUrl createdAt ${required} }
  }
} }`
const COMMIT = '$owner: String!, $name: String!, $sha: GitObjectID!, $after: String'
/**
 * Whether a check is required depends on a pull request, and this query has none, so it doesn't
 * ask.
 */
export const COMMIT_CHECKS = `query CommitChecks(${COMMIT}) {
  repository(owner: $owner, name: $name) { object(oid: $sha) { ... on Commit { oid ${checks('')} } } }
}`
/**
 * The commit is chosen by $sha alone. The number serves only to work out which checks are
 * required.
 */
export const PULL_CHECKS = `query PullChecks(${COMMIT}, $number: Int!) {
  repository(owner: $owner, name: $name) { object(oid: $sha) { ... on Commit { oid ${checks('isRequired(pullRequestNumber: $number)')} } } }
}`

/**
 * Both rights are asked for because readThread picks one by whether the thread is resolved. The
 * state of a comment is needed to leave out pending ones. A thread brings at most its first 50
 * comments.
 */
const THREAD = `id path line startLine originalLine diffSide isOutdated isResolved viewerCanResolve viewerCanUnresolve
  comments(first: 50) { nodes { id state fullDatabaseId body createdAt url author { ${PERSON} } ${REACTIONS} } }`
/**
 * Holds the cursors for both directions: endCursor goes into $after to read on from the start,
 * startCursor into $before to read back from the end. The two pages can overlap: of 150 entries,
 * the start brings 1 to 100 and the end 51 to 150, so 51 to 100 come twice.
 */
const PAGE = 'totalCount pageInfo { hasNextPage endCursor hasPreviousPage startCursor }'
/** Reads a page from each end of a list. */
const bothEnds = (list: string, node: string) => `
  start: ${list}(first: 100, after: $after) @include(if: $fromStart) { ${PAGE} nodes { ${node} } }
  end: ${list}(last: 100, before: $before) @include(if: $fromEnd) { ${PAGE} nodes { ${node} } }`
/**
 * Starts with a comma because it follows the variables of PULL. With only one of the two flags
 * set, the other end is missing from the answer altogether.
 */
const ENDS = ', $after: String, $before: String, $fromStart: Boolean!, $fromEnd: Boolean!'
export const THREADS = `${PULL}${ENDS}) { viewer { login } ${IN_PULL} { ${bothEnds('reviewThreads', THREAD)} } } }`
export const VIEWED_FILES = `${PULL}${ENDS}) { ${IN_PULL} { ${bothEnds('files', 'path viewerViewedState')} } } }`

/**
 * One text filters both labels and people. Without it, the first 100 of each are returned.
 */
export const OPTIONS = `query Options($owner: String!, $name: String!, $text: String) {
  repository(owner: $owner, name: $name) {
    labels(first: 100, query: $text, orderBy: { field: NAME, direction: ASC }) { nodes { id name color } }
    assignableUsers(first: 100, query: $text) { nodes { ${PERSON} } }
  }
}`
/**
 * Only the branch name is matched, so pull requests from forks with an equally named branch are
 * found too; headRepository tells them apart. Closed and merged ones are included, the most
 * recently updated first.
 */
export const BRANCH = `query Branch($owner: String!, $name: String!, $branch: String!) {
  repository(owner: $owner, name: $name) {
    pullRequests(headRefName: $branch, first: 20, orderBy: { field: UPDATED_AT, direction: DESC }) {
      nodes { ${SUMMARY} headRepository { nameWithOwner } }
    }
  }
}`
/**
 * Mutations take GitHub's node id rather than the number, and this looks it up.
 */
export const PULL_ID = `${PULL}) { ${IN_PULL} { id headRefOid } } }`
export const REACTED = `query Reacted($id: ID!) { node(id: $id) { ... on Reactable { ${REACTIONS} } } }`

/**
 * The input type is passed without its ending: 'addReaction' and 'AddReaction' give a mutation
 * with $input of type AddReactionInput. The answer can't be empty, since GraphQL demands a
 * selection on an object.
 */
const mutation = (name: string, input: string, answer: string) =>
  `mutation Change($input: ${input}Input!) { ${name}(input: $input) { ${answer} } }`
/**
 * Each of these takes a single variable, $input. The two reaction mutations answer with the new
 * reaction groups, so the counts need no second request.
 */
export const MUTATIONS = {
  review: mutation('addPullRequestReview', 'AddPullRequestReview', 'pullRequestReview { id }'),
  resolve: mutation('resolveReviewThread', 'ResolveReviewThread', 'thread { isResolved }'),
  unresolve: mutation('unresolveReviewThread', 'UnresolveReviewThread', 'thread { isResolved }'),
  ready: mutation(
    'markPullRequestReadyForReview',
    'MarkPullRequestReadyForReview',
    'pullRequest { isDraft }',
  ),
  draft: mutation('convertPullRequestToDraft', 'ConvertPullRequestToDraft', 'pullRequest { isDraft }'),
  enableAutoMerge: mutation('enablePullRequestAutoMerge', 'EnablePullRequestAutoMerge', 'pullRequest { id }'),
  disableAutoMerge: mutation(
    'disablePullRequestAutoMerge',
    'DisablePullRequestAutoMerge',
    'pullRequest { id }',
  ),
  enqueue: mutation('enqueuePullRequest', 'EnqueuePullRequest', 'mergeQueueEntry { id }'),
  addLabels: mutation('addLabelsToLabelable', 'AddLabelsToLabelable', 'labelable { __typename }'),
  removeLabels: mutation(
    'removeLabelsFromLabelable',
    'RemoveLabelsFromLabelable',
    'labelable { __typename }',
  ),
  react: mutation('addReaction', 'AddReaction', REACTIONS),
  unreact: mutation('removeReaction', 'RemoveReaction', REACTIONS),
}

/** Builds a query that marks many files at once, with a variable for each. */
export function markFilesQuestion(count: number, viewed: boolean): string {
  const [name, type] = viewed
    ? ['markFileAsViewed', 'MarkFileAsViewed']
    : ['unmarkFileAsViewed', 'UnmarkFileAsViewed']
  const files = Array.from({ length: count }, (_, index) => `file${index}`)
  // Each input names a single file, so two files give $file0 and $file1, each used by the alias of
  // the same name. The count must be at least 1, because empty parentheses and braces aren't valid
  // GraphQL.
  const variables = files.map(file => `$${file}: ${type}Input!`).join(', ')
  const marks = files.map(file => `${file}: ${name}(input: $${file}) { pullRequest { id } }`).join(' ')
  return `mutation Mark(${variables}) { ${marks} }`
}

/**
 * Builders appear here with sample counts, as larger ones only repeat the same parts. A new
 * mutation is included by itself, but any other new query has to be added by hand.
 */
export const QUESTIONS: readonly string[] = [
  listsQuestion(1, 1),
  FACTS,
  TIMELINE,
  COMMIT_CHECKS,
  PULL_CHECKS,
  THREADS,
  VIEWED_FILES,
  OPTIONS,
  BRANCH,
  PULL_ID,
  REACTED,
  ...Object.values(MUTATIONS),
  markFilesQuestion(2, true),
  markFilesQuestion(2, false),
]
