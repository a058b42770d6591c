import { type FunctionalComponent, inject, type InjectionKey, provide } from 'vue'
import type { CommentThreadRow, DiffFile } from '@/model/git/diff-types.ts'

export interface FileActionsScope {
  file: DiffFile
  fileKey: string
  /** In the header that stays at the top. */
  floating: boolean
}
/** What the host of a diff puts into its rows. */
export interface DiffViewerSlots {
  fileActions?: (scope: FileActionsScope) => unknown
  threadBody?: (scope: { row: CommentThreadRow }) => unknown
}
const KEY: InjectionKey<DiffViewerSlots> = Symbol('diff-viewer-slots')

export function provideDiffViewerSlots(slots: DiffViewerSlots): void {
  provide(KEY, slots)
}

/** The host's controls of one file. */
export const DiffFileActionsSlot: FunctionalComponent<FileActionsScope> = scope =>
  inject(KEY, {}).fileActions?.(scope) as never
DiffFileActionsSlot.props = ['file', 'fileKey', 'floating']

/** The host's review threads at a line. */
export const DiffThreadBodySlot: FunctionalComponent<{ row: CommentThreadRow }> = scope =>
  inject(KEY, {}).threadBody?.(scope) as never
DiffThreadBodySlot.props = ['row']
