import { computed, type ComputedRef } from 'vue'
import { diffLinesOf } from '@/model/git/compare-texts.ts'
import { DiffRowList } from '@/model/git/diff/diff-row-list.ts'
import { type MeasuredHeights, sizeSeparator, sizeThread } from '@/model/git/diff/diff-row-sizes.ts'
import { buildFileSection } from '@/model/git/diff/diff-rows.ts'
import { DiffSection } from '@/model/git/diff/diff-section.ts'
import type { NamedLines } from '@/model/git/diff/named-lines.ts'
import {
  type DiffFile,
  type DiffFileEntry,
  type DiffFileLoadState,
  type DiffViewerEntry,
  type DiffViewMode,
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
  /** Number of characters that fit in a line; 0 until measured. */
  availableColumns: () => number
  separatorHeights: () => MeasuredHeights
  separatorLeadingSpace: () => number
  threads: Pick<InlineThreadHeights, 'heights' | 'overrides'>
  hasInlineThreads: () => boolean
}
export interface DiffViewerRows {
  rows: ComputedRef<DiffRowList>
  maxLineNumber: ComputedRef<number>
  fileKeyAt: (index: number) => string | null
  /** Returns the rows of all files, including those of collapsed files. */
  listOpened: () => DiffSection[]
}

interface KeptSection {
  /** The section was made from `entry`, `state` and `view`. While these are the same, it is reused. */
  entry: DiffFileEntry
  state: DiffFileLoadState | undefined
  view: object
  section: DiffSection
  /** The file's lines. A collapsed section has none itself. */
  lines: NamedLines | null
  signature: string
  file: DiffFile
  threads: unknown
  unfolded: unknown
}

const rangesText = ({ visibleRanges }: DiffFileEntry) =>
  visibleRanges
    ?.map(({ oldRange, newRange }) =>
      [oldRange?.start, oldRange?.count, newRange?.start, newRange?.count]
        .map(value => value ?? '-')
        .join(':'),
    )
    .join('|')

/** Creates the rows of the diff. Files without changes keep their rows. */
export function useDiffViewerRows(input: DiffRowsInput): DiffViewerRows {
  const { sections } = input
  let made: readonly KeptSection[] = []
  let listed: readonly DiffFileEntry[] | undefined
  let byKey: ReadonlyMap<string, KeptSection> = new Map()

  const files = computed(() => input.entries().filter(isFileEntry))
  /** State of the whole diff. Each change makes a new object, for which all sections are compared again. */
  const view = computed(() => ({
    viewMode: input.viewMode(),
    threadsByFile: input.threadsByFile(),
    columns: input.availableColumns(),
    unfoldedLines: sections.unfolded.value,
    collapsedKeys: sections.collapsedKeys.value,
    forcedLargeKeys: sections.forcedLargeKeys.value,
    shownDeletedKeys: sections.shownDeletedKeys.value,
    fileCount: files.value.length,
  }))
  const fileSections = computed((): readonly KeptSection[] => {
    const states = input.states()
    const { value: now } = view
    const { columns, fileCount, threadsByFile, viewMode } = now
    // A diff may have 100,000 files, which are loaded one after another. So everything that is the same costs next to nothing.
    const isSameList = files.value === listed
    if (!isSameList) byKey = new Map(made.map(one => [one.entry.key, one]))
    made = files.value.map((entry, at) => {
      const { key } = entry
      const state = states.get(key)
      let known = isSameList ? made[at] : byKey.get(key)
      if (known?.entry === entry && known.state === state && known.view === now) return known
      const file = state?.file ?? entry.file
      const threads = threadsByFile?.get(key)
      const unfolded = now.unfoldedLines.get(key)
      const collapsed = now.collapsedKeys.has(key)
      const forcedLarge = now.forcedLargeKeys.has(key)
      const shownDeleted = now.shownDeletedKeys.has(key)
      const signature = [
        viewMode,
        collapsed,
        forcedLarge,
        shownDeleted,
        state?.status,
        !!state?.refreshing,
        rangesText(entry),
        entry.accentColor,
      ].join('\n')
      const isSame = known?.signature === signature && known.file === file
      if (!known || !isSame || known.threads !== threads || known.unfolded !== unfolded) {
        const section = buildFileSection({
          entry,
          state,
          viewMode,
          collapsed,
          forcedLarge,
          shownDeleted,
          unfolded,
          before: known?.lines,
          threads,
          fileCount,
          linesOf: diffLinesOf,
        })
        const lines = section.body ?? known?.lines ?? null
        known = { entry, state, view: now, section, lines, signature, file, threads, unfolded }
      }
      return { ...known, entry, state, view: now, section: known.section.fit(columns) }
    })
    listed = files.value
    return made
  })

  /** Creates the row above a file for its separator. At the end of the list, a separator belongs to the previous file. */
  function separatorRow(entries: readonly DiffViewerEntry[], index: number): SeparatorRow | null {
    const entry = entries[index]!
    if (isFileEntry(entry)) return null
    const neighbour =
      entries.slice(index + 1).find(isFileEntry) ?? entries.slice(0, index).findLast(isFileEntry)
    const { key, ...texts } = entry
    const row: SeparatorRow = {
      ...texts,
      rowId: `${key}::separator`,
      fileKey: neighbour?.key ?? key,
      leadingSpace: index ? input.separatorLeadingSpace() : 0,
      size: 0,
    }
    return { ...row, size: sizeSeparator(row, input.separatorHeights(), input.availableColumns()) }
  }
  function sizeThreads(section: DiffSection): DiffSection {
    const sizing = {
      enabled: input.hasInlineThreads(),
      overrides: input.threads.overrides.value,
      heights: input.threads.heights.value,
      columns: input.availableColumns(),
    }
    return section.withOthers(row => {
      if (row.kind !== 'commentThread') return row
      const { expanded, size } = sizeThread(row, sizing)
      return expanded === row.expanded && size === row.size ? row : { ...row, expanded, size }
    })
  }

  const rows = computed((before?: DiffRowList) => {
    const entries = input.entries()
    const threads = input.threadsByFile()
    const ofFiles = fileSections.value
    let file = 0
    return new DiffRowList(
      entries.map((entry, index) => {
        const separator = separatorRow(entries, index)
        if (separator) return DiffSection.of(separator.fileKey, [separator])
        const { section } = ofFiles[file++]!
        return threads?.get(entry.key)?.size ? sizeThreads(section) : section
      }),
      before,
    )
  })
  return {
    rows,
    maxLineNumber: computed(() => {
      let most = 0
      for (const { section } of fileSections.value)
        most = Math.max(most, section.body?.table.oldCount ?? 0, section.body?.table.newCount ?? 0)
      return most
    }),
    fileKeyAt: index => rows.value.rowAt(index)?.fileKey ?? null,
    listOpened: () =>
      fileSections.value.map(({ entry, lines, section, state }) => {
        const { key } = entry
        if (!sections.collapsedKeys.value.has(key)) return section
        return buildFileSection({
          entry,
          state,
          viewMode: input.viewMode(),
          collapsed: false,
          forcedLarge: sections.forcedLargeKeys.value.has(key),
          shownDeleted: sections.shownDeletedKeys.value.has(key),
          unfolded: sections.unfolded.value.get(key),
          before: lines,
          threads: undefined,
          fileCount: 1,
          linesOf: diffLinesOf,
        })
      }),
  }
}
