// Types for the answers of Gitee, with the fields that are used. Any field may be missing.

export interface UserRecord {
  id?: number
  login: string
  name?: string
  avatar_url?: string
}
export interface ReviewerRecord extends UserRecord {
  /** True if the reviewer has approved. */
  accept?: boolean
}
export interface RepositoryRecord {
  id: number
  full_name: string
  description?: string | null
  private?: boolean
  pushed_at?: string
  default_branch?: string
  owner?: UserRecord
  permission?: { push?: boolean; admin?: boolean }
}
interface EndRecord {
  ref?: string
  sha?: string
  repo?: RepositoryRecord | null
}
export interface PullRecord {
  number: number
  title: string
  body?: string | null
  state?: 'open' | 'closed' | 'merged'
  draft?: boolean
  html_url?: string
  created_at?: string
  updated_at?: string
  closed_at?: string | null
  merged_at?: string | null
  mergeable?: boolean
  user?: UserRecord | null
  assignees?: ReviewerRecord[] | null
  labels?: { name: string; color?: string }[] | null
  milestone?: { title: string; html_url?: string } | null
  prune_branch?: boolean
  head?: EndRecord
  base?: EndRecord
}
export interface CommentRecord {
  id: number
  body?: string
  /** File that the comment is about. Only comments on lines have it. */
  path?: string | null
  user?: UserRecord | null
  created_at: string
  html_url?: string
}
export interface CommitRecord {
  sha: string
  html_url?: string
  commit?: { message?: string; author?: { name?: string; date?: string } }
}
