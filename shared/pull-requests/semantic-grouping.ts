/** The changes of a pull request, put together by what they mean. */
export interface SemanticGrouping {
  /** From 2 on groups name chunks, before that files. */
  formatVersion?: number
  snapshotId?: string
  groups: SemanticGroupSpec[]
  /** The order of what is in no group. */
  otherChunkIds?: string[]
}
export interface SemanticGroupSpec {
  label: string
  rationale: string
  paths?: string[]
  chunkIds?: string[]
}
export interface StoredSemanticGrouping {
  grouping: SemanticGrouping
  /** Of the agent that made it. */
  threadId: string
  /** The commit that it describes. */
  headSha: string
}
interface SemanticLineRange {
  start: number
  count: number
}
export interface SemanticChunk {
  id: string
  path: string
  previousPath: string | null
  /** "file" stands for a whole file. */
  kind: 'file' | 'hunk'
  additions: number
  deletions: number
  oldRange?: SemanticLineRange
  newRange?: SemanticLineRange
}
/** What the agent saw, in the diff's order. */
export interface SemanticSnapshot {
  chunks: SemanticChunk[]
}
/** An agent at work; with `incremental` it only adds to an earlier grouping. */
export interface SemanticGroupingRun {
  sessionKey: string
  threadId: string
  incremental?: boolean
}
export type SemanticGroupingRefresh =
  | { kind: 'carried'; stored: StoredSemanticGrouping }
  | { kind: 'needsRun'; newChunkCount: number }
  | ({ kind: 'started'; preview?: StoredSemanticGrouping } & SemanticGroupingRun)
