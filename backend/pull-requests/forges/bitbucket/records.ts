// Types for the answers of Bitbucket, with the fields that are used. Any field may be missing.

interface Link {
  href?: string
}
export interface AccountRecord {
  uuid?: string
  nickname?: string
  display_name?: string
  links?: { avatar?: Link }
}
export interface RepositoryRecord {
  uuid: string
  full_name: string
  description?: string
  is_private?: boolean
  updated_on?: string
  mainbranch?: { name?: string } | null
  owner?: AccountRecord
  links?: { clone?: { name?: string; href?: string }[] }
}
interface EndRecord {
  branch?: { name?: string; merge_strategies?: string[]; default_merge_strategy?: string }
  commit?: { hash?: string } | null
  repository?: { full_name?: string } | null
}
export interface PullRecord {
  id: number
  title: string
  state: 'OPEN' | 'MERGED' | 'DECLINED' | 'SUPERSEDED'
  draft?: boolean
  description?: string
  summary?: { raw?: string }
  author?: AccountRecord | null
  closed_by?: AccountRecord | null
  reviewers?: AccountRecord[]
  participants?: { user?: AccountRecord; state?: 'approved' | 'changes_requested' | null; role?: string }[]
  source?: EndRecord
  destination?: EndRecord
  comment_count?: number
  close_source_branch?: boolean
  created_on: string
  updated_on: string
  links?: { html?: Link }
}
export interface CommentRecord {
  id: number
  content?: { raw?: string }
  user?: AccountRecord | null
  created_on: string
  deleted?: boolean
  /** Whether the comment belongs to a review that the person has begun on Bitbucket's page. Nobody else can see it yet. */
  pending?: boolean
  parent?: { id: number }
  inline?: {
    path: string
    from?: number | null
    to?: number | null
    start_from?: number | null
    start_to?: number | null
    outdated?: boolean
  }
  resolution?: object | null
  links?: { html?: Link }
}
interface HappeningRecord {
  date?: string
  user?: AccountRecord
  author?: AccountRecord
  state?: string
  changes?: { title?: { old?: string; new?: string } }
}
export interface ActivityRecord {
  comment?: CommentRecord
  approval?: HappeningRecord
  changes_requested?: HappeningRecord
  update?: HappeningRecord
}
export interface StatusRecord {
  key: string
  name?: string
  state: 'SUCCESSFUL' | 'FAILED' | 'INPROGRESS' | 'STOPPED'
  url?: string
  created_on?: string
  updated_on?: string
}
export interface CommitRecord {
  hash: string
  message?: string
  date?: string
  author?: { raw?: string }
  links?: { html?: Link }
}
