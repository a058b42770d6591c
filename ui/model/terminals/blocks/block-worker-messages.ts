import type { PackedRows } from './packed-rows.ts'

export interface LiveScreen {
  usedRows: number
  /** A program uses the alternate screen. */
  alternate: boolean
  /** The last line that isn't blank. */
  lastLine: string
  /** Number of printed lines that haven't been erased. */
  lineCount: number
}
/** Size of the terminal in which something was printed, if it is known. */
export interface DrawnSize {
  cols?: number
  rows?: number
}
export type BlockWorkerRequest =
  /** Output of finished commands: joined, with the end offset and original terminal size of each. */
  | {
      kind: 'render'
      id: number
      cols: number
      bytes: Uint8Array
      ends: number[]
      sizes: DrawnSize[]
    }
  /** Starts following a running command, or starts over. */
  | { kind: 'begin'; id: number; cols: number; rows: number }
  /** `drawn` is set for earlier output, which may have been printed in another size. */
  | { kind: 'write'; id: number; chunks: Uint8Array[]; drawn?: DrawnSize }
  /** The command has finished: its remaining rows are requested. */
  | { kind: 'end'; id: number }
  | { kind: 'forget'; id: number }
export type BlockWorkerAnswer =
  /** The rows of all commands, with the end of each command's rows. */
  | { kind: 'rendered'; id: number; rows: PackedRows; ends: number[] }
  | {
      kind: 'live'
      id: number
      /** Rows that scrolled off the screen since the last message. */
      rows: PackedRows
      /** The program has erased the rows sent before. */
      isErased: boolean
      /** Rows on the screen; empty while the alternate screen is used. */
      page: PackedRows
      screen: LiveScreen
    }
  | { kind: 'ended'; id: number; rows: PackedRows }
