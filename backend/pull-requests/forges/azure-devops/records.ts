// Types for the answers of Azure DevOps, with the fields that are used. Any field may be missing.

export interface PersonRecord {
  id?: string
  displayName?: string
  /** For people an email address, for teams an unreadable name. */
  uniqueName?: string
  isContainer?: boolean
}
export interface ConnectionRecord {
  authenticatedUser?: {
    id?: string
    providerDisplayName?: string
    customDisplayName?: string
    properties?: { Account?: { $value?: string } }
  }
}
export interface ListRecord<T> {
  value?: T[]
}
export interface RepositoryRecord {
  id: string
  name: string
  project?: { id?: string; name?: string; visibility?: string; lastUpdateTime?: string }
  /** Full name of the branch, which begins with "refs/heads/". */
  defaultBranch?: string
  isDisabled?: boolean
}
interface CommitEnd {
  commitId?: string
}
export interface ReviewerRecord extends PersonRecord {
  /** The reviewer's vote: 10 and 5 approve, -5 waits for the author, -10 rejects. */
  vote?: number
  hasDeclined?: boolean
}
export interface PullRecord {
  pullRequestId: number
  title?: string
  description?: string
  status?: 'notSet' | 'active' | 'abandoned' | 'completed'
  isDraft?: boolean
  createdBy?: PersonRecord
  closedBy?: PersonRecord
  creationDate?: string
  closedDate?: string
  sourceRefName?: string
  targetRefName?: string
  mergeStatus?: 'notSet' | 'queued' | 'conflicts' | 'succeeded' | 'rejectedByPolicy' | 'failure'
  mergeFailureMessage?: string
  lastMergeSourceCommit?: CommitEnd
  lastMergeTargetCommit?: CommitEnd
  reviewers?: ReviewerRecord[]
  labels?: { name?: string; active?: boolean }[]
  autoCompleteSetBy?: PersonRecord
  completionOptions?: { mergeStrategy?: string; deleteSourceBranch?: boolean }
  forkSource?: { repository?: RepositoryRecord }
  repository?: RepositoryRecord
}
export interface CommentRecord {
  /** Id of the comment, unique only within its thread. */
  id: number
  parentCommentId?: number
  author?: PersonRecord
  content?: string
  publishedDate?: string
  commentType?: 'unknown' | 'text' | 'codeChange' | 'system'
  isDeleted?: boolean
}
interface PositionRecord {
  line?: number
}
export interface ThreadRecord {
  id: number
  status?: 'unknown' | 'active' | 'fixed' | 'wontFix' | 'closed' | 'byDesign' | 'pending'
  comments?: CommentRecord[]
  publishedDate?: string
  lastUpdatedDate?: string
  isDeleted?: boolean
  /** Details of an event, if Azure DevOps has written the thread itself. */
  properties?: Record<string, { $value?: string | number } | undefined>
  identities?: Record<string, PersonRecord>
  threadContext?: {
    filePath?: string
    leftFileStart?: PositionRecord
    leftFileEnd?: PositionRecord
    rightFileStart?: PositionRecord
    rightFileEnd?: PositionRecord
  } | null
  pullRequestThreadContext?: { iterationContext?: { secondComparingIteration?: number } } | null
}
export interface IterationRecord {
  id: number
  sourceRefCommit?: CommitEnd
}
export interface ChangeRecord {
  changeTrackingId?: number
  item?: { path?: string }
}
export interface CommitRecord {
  commitId: string
  comment?: string
  author?: { name?: string; date?: string }
}
/** A rule of the target branch, and whether the pull request follows it. */
export interface PolicyRecord {
  evaluationId?: string
  status?: 'queued' | 'running' | 'approved' | 'rejected' | 'notApplicable' | 'broken'
  startedDate?: string
  completedDate?: string
  context?: { buildId?: number }
  configuration?: {
    isBlocking?: boolean
    isEnabled?: boolean
    type?: { id?: string; displayName?: string }
    settings?: { displayName?: string; statusName?: string; [setting: string]: unknown }
  }
}
export interface StatusRecord {
  id?: number
  state?: 'notSet' | 'pending' | 'succeeded' | 'failed' | 'error' | 'notApplicable' | 'partiallySucceeded'
  context?: { name?: string; genre?: string }
  targetUrl?: string
  creationDate?: string
  updatedDate?: string
}
