// Types for the answers of GitLab, with the fields that are used. Self-hosted servers may be older, so any field may be missing.

export interface UserRecord {
  id: number
  username: string
  name?: string
  avatar_url?: string | null
}
export interface ProjectRecord {
  id: number
  path_with_namespace: string
  description?: string | null
  http_url_to_repo?: string
  visibility?: string
  last_activity_at?: string
  default_branch?: string | null
  avatar_url?: string | null
  namespace?: { avatar_url?: string | null }
  merge_method?: 'merge' | 'rebase_merge' | 'ff'
  squash_option?: 'never' | 'always' | 'default_on' | 'default_off'
}
export interface ApprovalsRecord {
  approved?: boolean
  approved_by?: { user: UserRecord }[]
}
export interface ReviewerRecord {
  user: UserRecord
  state?: string
}
export interface RequestRecord {
  id: number
  iid: number
  title: string
  description?: string | null
  state: 'opened' | 'closed' | 'locked' | 'merged'
  draft?: boolean
  work_in_progress?: boolean
  web_url: string
  created_at: string
  updated_at: string
  closed_at?: string | null
  merged_at?: string | null
  merged_by?: UserRecord | null
  merge_user?: UserRecord | null
  author?: UserRecord | null
  assignees?: UserRecord[] | null
  reviewers?: UserRecord[] | null
  labels?: (string | { name: string; color?: string })[]
  source_branch: string
  target_branch: string
  source_project_id?: number | null
  target_project_id?: number
  sha?: string
  detailed_merge_status?: string
  merge_status?: string
  has_conflicts?: boolean
  user_notes_count?: number
  changes_count?: string | null
  references?: { full?: string }
  milestone?: { title: string; web_url?: string } | null
  merge_when_pipeline_succeeds?: boolean
  diff_refs?: { base_sha: string; head_sha: string; start_sha: string } | null
  force_remove_source_branch?: boolean | null
  squash?: boolean
  merge_error?: string | null
  head_pipeline?: { id?: number; status?: string; project_id?: number; sha?: string } | null
  user?: { can_merge?: boolean }
}
export interface PositionRecord {
  head_sha?: string
  old_path?: string | null
  new_path?: string | null
  old_line?: number | null
  new_line?: number | null
  line_range?: { start?: { old_line?: number | null; new_line?: number | null } } | null
}
export interface NoteRecord {
  id: number
  type?: string | null
  body: string
  author?: UserRecord | null
  created_at: string
  system?: boolean
  resolvable?: boolean
  resolved?: boolean
  position?: PositionRecord | null
}
export interface DiscussionRecord {
  id: string
  notes: NoteRecord[]
}
export interface StatusRecord {
  id: number
  /** Missing at older servers. */
  pipeline_id?: number
  name: string
  status: string
  allow_failure?: boolean
  target_url?: string | null
  started_at?: string | null
  finished_at?: string | null
}
export interface CommitRecord {
  id: string
  title: string
  author_name?: string
  committed_date?: string
  web_url?: string
}
export interface LabelEventRecord {
  id: number
  user?: UserRecord | null
  created_at: string
  action: 'add' | 'remove'
  label?: { name: string; color?: string } | null
}
