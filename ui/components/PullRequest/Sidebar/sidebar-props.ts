import type {
  PullRequestCommit,
  PullRequestDetail,
  PullRequestMetadataOptions,
} from '@shared/pull-requests/records.ts'
import type { PullRequestReviewerState } from '@/model/pull-requests/reviewers.ts'

export interface PullRequestSidebarProps {
  pullRequest: PullRequestDetail
  repoFullName: string
  commits: readonly PullRequestCommit[] | null
  options: PullRequestMetadataOptions | null
  editable: boolean
  optionsLoading: boolean
  reviewers: readonly PullRequestReviewerState[]
}
export interface PullRequestSidebarEmits {
  requestOptions: [text?: string]
  /** The event contains all labels that the pull request should have, not only the changed ones. */
  commitLabels: [names: string[]]
  commitAssignees: [logins: string[]]
  commitReviewers: [logins: string[]]
}
