// Types for the answers of Gitea and Forgejo, with the fields that are used. Any field may be missing.

export interface UserRecord {
  id?: number
  login: string
  full_name?: string
  avatar_url?: string
}
export interface LabelRecord {
  id: number
  name: string
  color?: string
}
export interface RepositoryRecord {
  id: number
  full_name: string
  description?: string
  clone_url?: string
  private?: boolean
  updated_at?: string
  default_branch?: string
  owner?: { avatar_url?: string }
  permissions?: { admin?: boolean; push?: boolean }
  allow_merge_commits?: boolean
  allow_rebase?: boolean
  allow_squash_merge?: boolean
  default_merge_style?: string
  default_delete_branch_after_merge?: boolean
}
export interface BranchRecord {
  ref?: string
  sha?: string
  repo?: RepositoryRecord | null
}
/** A pull request. A search returns only the first half of these fields. */
export interface PullRecord {
  number: number
  title: string
  body?: string
  state?: string
  html_url?: string
  created_at?: string
  updated_at?: string
  closed_at?: string | null
  user?: UserRecord | null
  labels?: LabelRecord[] | null
  assignees?: UserRecord[] | null
  comments?: number
  milestone?: { title: string } | null
  repository?: { full_name?: string }
  pull_request?: { merged?: boolean; draft?: boolean }
  draft?: boolean
  merged?: boolean
  merged_at?: string | null
  merged_by?: UserRecord | null
  mergeable?: boolean
  merge_base?: string
  head?: BranchRecord
  base?: BranchRecord
  requested_reviewers?: UserRecord[] | null
  /** Whether those who may push to the target repository may also push to this pull request's branch. */
  allow_maintainer_edit?: boolean
  review_comments?: number
  additions?: number
  deletions?: number
  changed_files?: number
}
export interface ReviewRecord {
  id: number
  state?: string
  body?: string
  user?: UserRecord | null
  submitted_at?: string
  html_url?: string
  comments_count?: number
  /** The pull request's last commit when the review was given. */
  commit_id?: string
  dismissed?: boolean
  stale?: boolean
}
export interface ReviewCommentRecord {
  id: number
  body?: string
  path: string
  /** Number of the line in the new file. 0 if the comment is about the old file. */
  position?: number
  /** Number of the line in the old file. 0 if the comment is about the new file. */
  original_position?: number
  commit_id?: string
  user?: UserRecord | null
  resolver?: UserRecord | null
  created_at: string
  html_url?: string
}
export interface TimelineRecord {
  id: number
  type?: string
  body?: string
  user?: UserRecord | null
  created_at?: string
  html_url?: string
  label?: LabelRecord | null
  assignee?: UserRecord | null
  assignee_team?: { name?: string } | null
  removed_assignee?: boolean
  old_title?: string
  new_title?: string
  milestone?: { title: string } | null
  old_milestone?: { title: string } | null
  review_id?: number
}
export interface StatusRecord {
  id: number
  context?: string
  status?: string
  target_url?: string
  created_at?: string
  updated_at?: string
}
export interface CommitRecord {
  sha: string
  html_url?: string
  commit?: { message?: string; author?: { name?: string; date?: string } }
}
