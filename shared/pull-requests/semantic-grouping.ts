export interface SemanticGrouping {
  /** Since version 2 groups refer to chunks, before that to files. */
  formatVersion?: number
  snapshotId?: string
  groups: SemanticGroupSpec[]
  /** The chunks without a group, in order. */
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
  /** Thread of the agent that created the grouping. */
  threadId: string
  /** The grouped commit. */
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
/** The chunks that the agent grouped, in the diff's order. */
export interface SemanticSnapshot {
  chunks: SemanticChunk[]
}
/** A running agent. With `incremental` it only adds to an earlier grouping. */
export interface SemanticGroupingRun {
  sessionKey: string
  threadId: string
  incremental?: boolean
}
export type SemanticGroupingRefresh =
  | { kind: 'carried'; stored: StoredSemanticGrouping }
  | { kind: 'needsRun'; newChunkCount: number }
  | ({ kind: 'started'; preview?: StoredSemanticGrouping } & SemanticGroupingRun)
