/*
 * Turns the entries of a diff into one flat list of rows, with the offset of each row for a
 * virtual list. File sections are built and wrapped first and kept between runs; then separators
 * are placed among them and comment threads get their sizes. Measured heights come in only at that
 * second stage, so a new measurement doesn't rebuild or rewrap a file.
 */
import { computed, type ComputedRef } from 'vue'
import { diffLinesOf } from '@/model/git/compare-texts.ts'
import {
  type MeasuredHeights,
  rowOffsets,
  sizeSeparator,
  sizeThread,
  wrapRows,
} from '@/model/git/diff-row-sizes.ts'
import { buildFileSection, type DiffSection } from '@/model/git/diff-rows.ts'
import {
  type DiffFile,
  type DiffFileEntry,
  type DiffViewerEntry,
  type DiffViewMode,
  type DiffVirtualRow,
  isFileEntry,
  type SeparatorRow,
  type ThreadsByFile,
} from '@/model/git/diff-types.ts'
import type { DiffStates } from './useDiffFileTexts.ts'
import type { DiffSections } from './useDiffSections.ts'
import type { InlineThreadHeights } from './useInlineThreadHeights.ts'

export interface DiffRowsInput {
  entries: () => readonly DiffViewerEntry[]
  states: () => DiffStates
  viewMode: () => DiffViewMode
  sections: DiffSections
  threadsByFile: () => ThreadsByFile | null
  /** Code columns that fit in a line; 0 while unknown. */
  availableColumns: () => number
  separatorHeights: () => MeasuredHeights
  separatorLeadingSpace: () => number
  threads: Pick<InlineThreadHeights, 'heights' | 'overrides'>
  hasInlineThreads: () => boolean
}
export interface DiffViewerRows {
  rows: ComputedRef<readonly DiffVirtualRow[]>
  /** Where each row begins, and at last the height of all. */
  offsets: ComputedRef<Float64Array>
  maxLineNumber: ComputedRef<number>
  fileHeaderIndex: ComputedRef<ReadonlyMap<string, number>>
  fileKeyAt: (index: number) => string | null
}

/**
 * A built section together with the inputs it was made from. The unwrapped rows stay beside the
 * wrapped ones, so a change of width only has to wrap again.
 */
interface KeptSection extends DiffSection {
  signature: string
  file: DiffFile
  threads: unknown
  columns: number
  wrapped: readonly DiffVirtualRow[]
}

const rangesText = ({ visibleRanges }: DiffFileEntry) =>
  visibleRanges
    ?.map(({ oldRange, newRange }) =>
      [oldRange?.start, oldRange?.count, newRange?.start, newRange?.count]
        .map(value => value ?? '-')
        .join(':'),
    )
    .join('|')

/** The list that a diff is drawn from. Only files of which something changed get new rows. */
export function useDiffViewerRows(input: DiffRowsInput): DiffViewerRows {
  const { sections } = input
  let kept = new Map<string, KeptSection>()

  const fileSections = computed(() => {
    const next = new Map<string, KeptSection>()
    const entries = input.entries().filter(isFileEntry)
    const states = input.states()
    const viewMode = input.viewMode()
    const threadsByFile = input.threadsByFile()
    const columns = input.availableColumns()
    const foldIds = new Map<string, string[]>()
    for (const id of sections.expandedFoldIds.value) {
      // Splits at the last '::', so a file key may contain '::' itself: 'a::b::4' is fold '4' of
      // the key 'a::b'.
      const at = id.lastIndexOf('::')
      const key = id.slice(0, at)
      foldIds.set(key, [...(foldIds.get(key) ?? []), id.slice(at + 2)])
    }
    for (const entry of entries) {
      const { key } = entry
      const state = states.get(key)
      const file = state?.file ?? entry.file
      const threads = threadsByFile?.get(key)
      const folds = foldIds.get(key) ?? []
      const collapsed = sections.collapsedKeys.value.has(key)
      const forcedLarge = sections.forcedLargeKeys.value.has(key)
      const shownDeleted = sections.shownDeletedKeys.value.has(key)
      // The file and its threads are compared by identity below, the other values as this text.
      // Folds are sorted, so the order in which they were expanded doesn't matter. An option added
      // to buildFileSection has to be added here too, or its change leaves the kept rows in place.
      const signature = [
        viewMode,
        collapsed,
        forcedLarge,
        shownDeleted,
        state?.status,
        !!state?.refreshing,
        folds.toSorted().join(),
        rangesText(entry),
        entry.accentColor,
      ].join('\n')
      let section = kept.get(key)
      if (section?.signature !== signature || section.file !== file || section.threads !== threads) {
        const built = buildFileSection({
          entry,
          state,
          viewMode,
          collapsed,
          forcedLarge,
          shownDeleted,
          expandedFoldIds: new Set(folds),
          threads,
          fileCount: entries.length,
          linesOf: diffLinesOf,
        })
        // Zero columns means not wrapped yet, so the next step wraps a new section as soon as the
        // width is known.
        section = { ...built, signature, file, threads, columns: 0, wrapped: built.rows }
      }
      if (section.columns !== columns) {
        // With 100 columns, a section whose longest line has 140 is wrapped, while one with 80
        // uses its rows as they are. While the width is unknown, nothing is wrapped.
        const isWide = columns > 0 && section.maxColumns > columns
        const wrapped = isWide ? wrapRows(section.rows, columns) : section.rows
        section = { ...section, columns, wrapped }
      }
      next.set(key, section)
    }
    // Replacing the map forgets files that have left the diff. It is a plain variable, so writing
    // it here doesn't trigger the computed again.
    kept = next
    return next
  })

  /** A separator belongs to the file after it, else to the one before. */
  function separatorRow(entries: readonly DiffViewerEntry[], index: number): SeparatorRow | null {
    const entry = entries[index]!
    if (isFileEntry(entry)) return null
    // Looks for the nearest file below, then for the nearest above. A list without files falls
    // back to the separator's own key.
    const near = entries.slice(index + 1).find(isFileEntry) ?? entries.slice(0, index).findLast(isFileEntry)
    const { key, ...texts } = entry
    const row: SeparatorRow = {
      ...texts,
      rowId: `${key}::separator`,
      fileKey: near?.key ?? key,
      leadingSpace: index ? input.separatorLeadingSpace() : 0,
      size: 0,
    }
    // The size is worked out from the finished row, so the row is first made with size 0.
    return { ...row, size: sizeSeparator(row, input.separatorHeights(), input.availableColumns()) }
  }
  function sizeThreads(rows: readonly DiffVirtualRow[]): readonly DiffVirtualRow[] {
    const sizing = {
      enabled: input.hasInlineThreads(),
      overrides: input.threads.overrides.value,
      heights: input.threads.heights.value,
      columns: input.availableColumns(),
    }
    // Only thread rows are copied. The others keep their identity, so they still count as
    // unchanged.
    return rows.map(row => (row.kind === 'commentThread' ? { ...row, ...sizeThread(row, sizing) } : row))
  }

  const rows = computed(() => {
    const all: DiffVirtualRow[] = []
    const entries = input.entries()
    entries.forEach((entry, index) => {
      const separator = separatorRow(entries, index)
      // The section is there for each file entry, because fileSections goes through the same
      // entries.
      if (separator) all.push(separator)
      else for (const row of fileSections.value.get(entry.key)!.wrapped) all.push(row)
    })
    // Without threads their heights aren't read, so a change of these heights doesn't compute the
    // rows again.
    return input.threadsByFile()?.size ? sizeThreads(all) : all
  })
  const fileHeaderIndex = computed(() => {
    const indexes = new Map<string, number>()
    rows.value.forEach((row, index) => row.kind === 'fileHeader' && indexes.set(row.fileKey, index))
    return indexes
  })
  return {
    rows,
    offsets: computed(() => rowOffsets(rows.value)),
    maxLineNumber: computed(() =>
      [...fileSections.value.values()].reduce((most, section) => Math.max(most, section.maxLineNumber), 0),
    ),
    fileHeaderIndex,
    fileKeyAt: index => rows.value[index]?.fileKey ?? null,
  }
}
