import type { PackedRows } from './packed-rows.ts'

/** What a running command shows, beside the rows that have left its screen. */
export interface LiveScreen {
  /** Rows of the screen in use. */
  usedRows: number
  /** A program fills the screen. */
  alternate: boolean
  /** The last line with any text. */
  lastLine: string
  /** Of all that was printed, as far as it is still there. */
  lineCount: number
}
/** Of the terminal in which something was printed, if that is known. */
export interface DrawnSize {
  cols?: number
  rows?: number
}
export type BlockWorkerRequest =
  /** The outputs of ended commands, one behind the other, where each ends and for what size it was drawn. */
  | {
      kind: 'render'
      id: number
      cols: number
      bytes: Uint8Array
      ends: number[]
      sizes: DrawnSize[]
    }
  /** A running command begins anew, with what it has printed so far. */
  | { kind: 'begin'; id: number; cols: number; rows: number }
  | { kind: 'write'; id: number; chunks: Uint8Array[] }
  /** The command has ended: its screen becomes rows as well. */
  | { kind: 'end'; id: number }
  | { kind: 'forget'; id: number }
export type BlockWorkerAnswer =
  /** Their rows, and where those of each end. */
  | { kind: 'rendered'; id: number; rows: PackedRows; ends: number[] }
  | {
      kind: 'live'
      id: number
      /** Rows that have left the screen. */
      rows: PackedRows
      /** What left it before was erased. */
      isErased: boolean
      /** Those on the screen, unless a program fills it. */
      page: PackedRows
      screen: LiveScreen
    }
  | { kind: 'ended'; id: number; rows: PackedRows }
