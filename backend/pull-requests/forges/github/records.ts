// Types for the answers of GitHub, with the fields that are used. Companies' servers may be older, so any field may be missing.

export interface Nodes<T> {
  totalCount?: number
  pageInfo?: { hasNextPage?: boolean; endCursor?: string; hasPreviousPage?: boolean; startCursor?: string }
  nodes?: (T | null)[] | null
}
export const nodesOf = <T>(list: Nodes<T> | null | undefined): T[] =>
  (list?.nodes ?? []).filter(node => node !== null)

export interface PersonNode {
  login?: string
  avatarUrl?: string
}
export interface ReactionGroup {
  content: string
  viewerHasReacted?: boolean
  reactors?: { totalCount: number }
}
export interface SummaryNode {
  number: number
  title: string
  state: string
  isDraft?: boolean
  merged?: boolean
  url: string
  updatedAt: string
  headRefName?: string
  isCrossRepository?: boolean
  baseRefName?: string
  additions?: number
  deletions?: number
  changedFiles?: number
  reviewDecision?: string | null
  mergeable?: string
  totalCommentsCount?: number | null
  author?: PersonNode | null
  repository?: { nameWithOwner: string }
  labels?: Nodes<{ name: string; color?: string }>
  statusCheckRollup?: { state: string } | null
  headRepository?: { nameWithOwner: string } | null
}
export interface FactsNode extends SummaryNode {
  id: string
  /** Whether those who may push to the target repository may also push to this pull request's branch. */
  maintainerCanModify?: boolean
  body?: string
  headRefOid: string
  baseRefOid?: string
  mergeStateStatus?: string
  createdAt: string
  closedAt?: string | null
  mergedAt?: string | null
  headRepository?: {
    nameWithOwner: string
    url: string
    viewerPermission?: string | null
    defaultBranchRef?: { name: string } | null
  } | null
  mergedBy?: PersonNode | null
  milestone?: { title: string; url?: string } | null
  commits?: { totalCount?: number }
  reviewThreads?: Nodes<Pick<ThreadNode, 'isResolved' | 'comments'>>
  reviewRequests?: Nodes<{ requestedReviewer?: { login?: string } | null }>
  assignees?: Nodes<PersonNode>
  closingIssuesReferences?: Nodes<{
    number: number
    title?: string
    state?: string
    url?: string
    repository?: { nameWithOwner: string }
  }>
  autoMergeRequest?: { mergeMethod?: string; enabledBy?: PersonNode | null } | null
  viewerCanUpdate?: boolean
  viewerCanLabel?: boolean
  viewerCanDeleteHeadRef?: boolean
  viewerCanEnableAutoMerge?: boolean
  viewerCanDisableAutoMerge?: boolean
  isMergeQueueEnabled?: boolean
  isInMergeQueue?: boolean
}
export interface FactsAnswer {
  repository: {
    viewerPermission?: string | null
    mergeCommitAllowed?: boolean
    squashMergeAllowed?: boolean
    rebaseMergeAllowed?: boolean
    deleteBranchOnMerge?: boolean
    viewerDefaultMergeMethod?: string
    pullRequest: FactsNode
  }
}

export interface CommentNode {
  id: string
  fullDatabaseId?: string
  body?: string
  url?: string
  createdAt: string
  author?: PersonNode | null
  reactionGroups?: ReactionGroup[] | null
  /** "PENDING" in a review that the person has begun on GitHub's page. Nobody else can see that comment yet. */
  state?: string
}
export interface TimelineNode extends Partial<CommentNode> {
  __typename: string
  submittedAt?: string | null
  reviewState?: string
  commit?: {
    oid: string
    messageHeadline?: string
    committedDate?: string
    author?: { name?: string | null } | null
  }
  actor?: PersonNode | null
  label?: { name: string; color?: string }
  assignee?: PersonNode | null
  requestedReviewer?: { login?: string; teamName?: string } | null
  previousTitle?: string
  currentTitle?: string
  milestoneTitle?: string
  source?: { number?: number; url?: string; repository?: { nameWithOwner: string } } | null
}
export interface InPull<T> {
  viewer?: PersonNode
  repository: { pullRequest: T }
}

export interface CheckNode {
  __typename: string
  name?: string
  status?: string
  conclusion?: string | null
  url?: string
  detailsUrl?: string | null
  startedAt?: string | null
  completedAt?: string | null
  isRequired?: boolean
  checkSuite?: { app?: { slug?: string; name?: string } | null; workflowRun?: { databaseId?: number } | null }
  context?: string
  statusState?: string
  targetUrl?: string | null
  createdAt?: string
}

export interface ThreadNode {
  id: string
  path: string
  line?: number | null
  startLine?: number | null
  originalLine?: number | null
  diffSide?: 'LEFT' | 'RIGHT'
  isOutdated?: boolean
  isResolved?: boolean
  viewerCanResolve?: boolean
  viewerCanUnresolve?: boolean
  comments?: Nodes<CommentNode>
}

export interface RepositoryRecord {
  id: number
  full_name: string
  description?: string | null
  clone_url?: string
  private?: boolean
  updated_at?: string | null
  default_branch?: string
  owner?: { avatar_url?: string }
}
