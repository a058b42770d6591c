import { type FunctionalComponent, inject, type InjectionKey, provide } from 'vue'
import type { CommentThreadRow, DiffFile } from '@/model/git/diff-types.ts'

export interface FileActionsScope {
  file: DiffFile
  fileKey: string
  /** Whether the actions are for the floating header, which stays visible at the top. */
  floating: boolean
}
/** Slots that are filled by the component around the diff. They are provided, because rows are several components deep. */
export interface DiffViewerSlots {
  fileActions?: (scope: FileActionsScope) => unknown
  threadBody?: (scope: { row: CommentThreadRow }) => unknown
}
const KEY: InjectionKey<DiffViewerSlots> = Symbol('diff-viewer-slots')

export function provideDiffViewerSlots(slots: DiffViewerSlots): void {
  provide(KEY, slots)
}

export const DiffFileActionsSlot: FunctionalComponent<FileActionsScope> = scope =>
  inject(KEY, {}).fileActions?.(scope) as never
DiffFileActionsSlot.props = ['file', 'fileKey', 'floating']

export const DiffThreadBodySlot: FunctionalComponent<{ row: CommentThreadRow }> = scope =>
  inject(KEY, {}).threadBody?.(scope) as never
DiffThreadBodySlot.props = ['row']
