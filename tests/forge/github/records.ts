import type { BareRepository } from '../git-server.ts'

export interface Reaction {
  login: string
  content: string
}
export interface Comment {
  id: number
  author: string
  body: string
  createdAt: string
  reactions: Reaction[]
  /** Whether the comment belongs to a review that its author hasn't sent yet. */
  isDraft?: boolean
}
export interface Thread {
  nodeId: string
  path: string
  line: number
  side: 'LEFT' | 'RIGHT'
  startLine?: number
  startSide?: 'LEFT' | 'RIGHT'
  commitId: string
  baseCommit: string
  resolved: boolean
  comments: Comment[]
}
export interface Review {
  id: number
  author: string
  body: string
  state: 'APPROVED' | 'CHANGES_REQUESTED' | 'COMMENTED'
  submittedAt: string
  commitId: string
}
/** A timeline event with the fields of its GraphQL type. */
export interface TimelineEvent {
  type: string
  actor: string
  createdAt: string
  fields?: Record<string, unknown>
  comment?: Comment
  review?: Review
}
export interface Pull {
  number: number
  id: number
  nodeId: string
  title: string
  body: string
  base: string
  head: string
  /** The fork, or the target repository itself. */
  headRepo: Repository
  headSha: string
  /** Base commit before the merge. */
  mergedOnto?: string
  draft: boolean
  maintainerCanModify: boolean
  author: string
  state: 'open' | 'closed'
  merged: boolean
  mergedBy?: string
  mergedAt?: string
  closedAt?: string
  mergeCommit?: string
  autoMerge?: { method: string; enabledBy: string }
  queued: boolean
  labels: string[]
  assignees: string[]
  reviewers: string[]
  teams: string[]
  reviews: Review[]
  threads: Thread[]
  events: TimelineEvent[]
  /** Maps "login path" to the commit at which the file was viewed. */
  viewed: Map<string, string>
  reactions: Reaction[]
  createdAt: string
  updatedAt: string
}
export interface Check {
  id: number
  name: string
  status: 'QUEUED' | 'IN_PROGRESS' | 'COMPLETED'
  conclusion: 'SUCCESS' | 'FAILURE' | null
  required: boolean
  /** The workflow run of this check. */
  runId?: number
}
export interface Repository {
  owner: string
  name: string
  fullName: string
  git: BareRepository
  private: boolean
  labels: { name: string; color: string }[]
  people: string[]
  pulls: Map<number, Pull>
  heads: Map<string, string>
  /** Checks by commit. */
  checks: Map<string, Check[]>
  lastNumber: number
  deleteBranchOnMerge: boolean
  autoMerge: boolean
  mergeQueue: boolean
  parent?: Repository
  issues: Map<number, { title: string; state: string }>
}
