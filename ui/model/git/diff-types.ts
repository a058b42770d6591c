import type { GitDiffFile } from '@shared/contract/git.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { DiffLine } from '@shared/line-diff.ts'

/** A file of a diff. Its texts are null until they are loaded, and on a side where the file doesn't exist. */
export interface DiffFile extends GitDiffFile {
  oldText?: string | null
  newText?: string | null
}
export const fileChangeKey = (file: Pick<DiffFile, 'path' | 'previousPath'>): string =>
  `${file.previousPath ?? ''}:${file.path}`

export type DiffViewMode = 'unified' | 'split'
export type DiffSide = 'old' | 'new'

export interface LineRange {
  /** The first line; lines count from 1. */
  start: number
  count: number
}
/** A part of a file. Only the changes in it are shown. */
export interface DiffVisibleRange {
  oldRange?: LineRange
  newRange?: LineRange
}

export interface DiffFileEntry {
  kind?: undefined
  key: string
  file: DiffFile
  /** A different revision makes the texts load again. */
  revision?: unknown
  /** Entries with the same key share their texts. */
  sourceKey?: string
  visibleRanges?: readonly DiffVisibleRange[]
  accentColor?: string
}
export interface DiffSeparatorEntry {
  kind: 'separator'
  key: string
  label?: string
  description?: string
  action?: { label: string; icon: string; onSelect: () => unknown }
  accentColor?: string
}
export type DiffViewerEntry = DiffFileEntry | DiffSeparatorEntry
export const isFileEntry = (entry: DiffViewerEntry): entry is DiffFileEntry => entry.kind !== 'separator'

export interface DiffFileLoadState {
  status: 'pending' | 'loading' | 'ready' | 'error'
  file: DiffFile
  revision: unknown
  /** The texts are loaded again while the former ones are shown. */
  refreshing?: boolean
}

export interface LineThreadSummary {
  threadIds: readonly ForgeItemId[]
  authorLogins: readonly string[]
  commentCount: number
  hasPendingDraft: boolean
  resolvedThreadCount: number
  bodyChars: number
  bodyBreaks: number
  draftCount: number
  hasComposer: boolean
}
/** Keyed by the file's key, then by `old:` or `new:` and the line's number. */
export type ThreadsByFile = ReadonlyMap<string, ReadonlyMap<string, LineThreadSummary>>

/** A line as a row shows it. Syntax colours are looked up when the row is drawn. */
export interface DiffLineView {
  line: DiffLine
  columns: number
  commentable: boolean
}
/** First and last hidden line, both included. */
export interface HiddenRange {
  start: number
  end: number
}

interface Row {
  rowId: string
  fileKey: string
  size: number
}
export type DiffFileStatus = 'binary' | 'rename' | 'deleted' | 'error' | 'large' | 'unavailable'

export interface FileHeaderRow extends Row {
  kind: 'fileHeader'
  file: DiffFile
  collapsed: boolean
  loading: boolean
  accentColor?: string
}
export interface StatusRow extends Row {
  kind: 'status'
  status: DiffFileStatus
  label: string
}
/** The row of a line or of a pair of lines. */
interface LineRow extends Row {
  /** Stays the same for a line while the file changes, so that its row is found again. */
  name: number
}
export interface UnifiedRow extends LineRow, DiffLineView {
  kind: 'unified'
  path: string
}
export interface SplitRow extends LineRow {
  kind: 'split'
  path: string
  left: DiffLineView | null
  right: DiffLineView | null
}
export interface FoldRow extends Row {
  kind: 'fold'
  foldId: string
  lineCount: number
  expanded: boolean
  /** Names of the fold's lines. */
  lines: Int32Array
  hiddenThreadCount: number
  hiddenOldRange: HiddenRange | null
  hiddenNewRange: HiddenRange | null
}
export interface SeparatorRow extends Row, Omit<DiffSeparatorEntry, 'kind' | 'key'> {
  kind: 'separator'
  leadingSpace: number
}
export interface CommentThreadRow extends Row, LineThreadSummary {
  kind: 'commentThread'
  expanded: boolean
  path: string
  previousPath: string | null
  lines: readonly { side: DiffSide; line: number }[]
}
export type DiffVirtualRow =
  | FileHeaderRow
  | StatusRow
  | UnifiedRow
  | SplitRow
  | FoldRow
  | SeparatorRow
  | CommentThreadRow
  | (Row & { kind: 'placeholder' })
  | (Row & { kind: 'gap' })

export const LINE_HEIGHT = 20
export const HEADER_HEIGHT = 32
export const FOLD_HEIGHT = 24
export const GAP_HEIGHT = 12
export const SEPARATOR_HEIGHT = 44
export const CONTEXT_LINES = 3
export const MIN_FOLDED_LINES = 4
/** A diff with more changed lines is hidden until the person asks for it. */
export const MAX_SHOWN_CHANGES = 20_000
