/*
 * Turns a grouping of a diff into groups of viewer entries with files and change counts, and hands
 * line threads to those entries. Files or chunks are first placed into buckets by group index;
 * each bucket is then merged or sorted, coloured and summed. A file may be split over several
 * entries and groups: the source key leads back to the file, while the entry key tells the parts
 * apart. Threads are placed afterwards, on the finished entries, and need both keys.
 */
import type { SemanticChunk, SemanticGrouping } from '@shared/pull-requests/semantic-grouping.ts'
import { sortByPathSegments } from '@/model/git/changed-file-tree.ts'
import { commitColor } from '@/model/git/commit-split.ts'
import {
  type DiffFile,
  type DiffFileEntry,
  type DiffViewerEntry,
  type DiffVisibleRange,
  fileChangeKey,
  type LineThreadSummary,
} from '@/model/git/diff-types.ts'
import type { LineThreadSummaries } from '../review/line-thread-summaries.ts'

/**
 * `sourceKey` is the `fileChangeKey` of the file and may be shared by several entries. When
 * grouping by paths it equals the entry's own key.
 */
export interface SemanticViewerEntry extends DiffFileEntry {
  sourceKey: string
}
export interface SemanticGroupFileEntry {
  sourceKey: string
  file: DiffFile
  viewerKeys: readonly string[]
}
export interface SemanticGroup {
  key: string
  label: string
  rationale: string
  color: string
  additions: number
  deletions: number
  viewerEntries: readonly SemanticViewerEntry[]
  fileEntries: readonly SemanticGroupFileEntry[]
  files: readonly DiffFile[]
}

const OTHER_SEMANTIC_GROUP = 'other'
const semanticGroupKey = (index: number | typeof OTHER_SEMANTIC_GROUP) => `semantic-group:${index}`
/**
 * Groupings with a lower format version, or none, are placed by file path.
 */
const CHUNK_FORMAT = 2

const sumChanges = (changes: readonly { additions: number; deletions: number }[]) => ({
  additions: changes.reduce((sum, { additions }) => sum + additions, 0),
  deletions: changes.reduce((sum, { deletions }) => sum + deletions, 0),
})

/**
 * Joins only direct neighbours of the same file, so the reading order survives: b, b, a, b becomes
 * b, a, b. A merged entry keeps the key of its first part and adds up the counts.
 */
function mergeAdjacentChunkEntries(entries: readonly SemanticViewerEntry[]): SemanticViewerEntry[] {
  const merged: SemanticViewerEntry[] = []
  for (const entry of entries) {
    const last = merged.at(-1)
    if (last?.sourceKey !== entry.sourceKey) {
      merged.push(entry)
      continue
    }
    // The ranges are taken out of the copy because an entry without ranges shows its whole file.
    // If either part is whole, the merged entry must have no ranges, and a plain spread would
    // bring the old ones back.
    const { visibleRanges, ...whole } = last
    const ranges = visibleRanges && entry.visibleRanges && [...visibleRanges, ...entry.visibleRanges]
    const file = { ...last.file, ...sumChanges([last.file, entry.file]) }
    merged[merged.length - 1] = { ...whole, file, ...(ranges && { visibleRanges: ranges }) }
  }
  return merged
}
/**
 * Unlike the merge above, this also joins parts that are apart: entries of b.ts with +4 and +2
 * become one file with +6 and two viewer keys, in viewer order.
 */
function groupFileEntries(entries: readonly SemanticViewerEntry[]): SemanticGroupFileEntry[] {
  const parts = new Map<string, SemanticViewerEntry[]>()
  for (const entry of entries) {
    const own = parts.get(entry.sourceKey)
    if (own) own.push(entry)
    else parts.set(entry.sourceKey, [entry])
  }
  return [...parts].map(([sourceKey, own]) => ({
    sourceKey,
    file: { ...own[0]!.file, ...sumChanges(own.map(({ file }) => file)) },
    viewerKeys: own.map(({ key }) => key),
  }))
}

type Placed = Map<number | typeof OTHER_SEMANTIC_GROUP, SemanticViewerEntry[]>
/**
 * A negative index, as `findIndex` returns when no group matches, means the other changes. Buckets
 * are created on first use, so a group that receives nothing has none and is left out later.
 */
function place(placed: Placed, group: number, entry: (prefix: string) => SemanticViewerEntry): void {
  const at = group < 0 ? OTHER_SEMANTIC_GROUP : group
  if (!placed.has(at)) placed.set(at, [])
  placed.get(at)!.push(entry(semanticGroupKey(at)))
}
/** Puts each file into the first group that names it. */
function groupFilesByPaths(files: readonly DiffFile[], { groups }: SemanticGrouping): Placed {
  const placed: Placed = new Map()
  for (const file of files) {
    const key = fileChangeKey(file)
    const group = groups.findIndex(({ paths }) => paths?.includes(file.path))
    place(placed, group, () => ({ key, sourceKey: key, file }))
  }
  return placed
}
/** Puts each chunk into the first group that names it, in the group's order. */
function groupFilesByChunks(
  files: readonly DiffFile[],
  { groups, otherChunkIds = [] }: SemanticGrouping,
  chunks: readonly SemanticChunk[],
): Placed {
  const placed: Placed = new Map()
  // Chunks not taken yet. Removing each one as it is taken lets the first group win and makes
  // repeated ids harmless.
  const left = new Map(chunks.map(chunk => [chunk.id, chunk]))
  const fileOf = new Map(files.map(file => [fileChangeKey(file), file]))
  function take(group: number, ids: Iterable<string>): void {
    for (const id of ids) {
      const chunk = left.get(id)
      const sourceKey = chunk && fileChangeKey(chunk)
      const file = chunk && fileOf.get(sourceKey!)
      left.delete(id)
      // Reached without a file when the id is unknown or already taken, or when the chunk's file
      // isn't in the diff.
      if (!file) continue
      // The chunk's counts replace those of the file, so a file split over groups isn't counted in
      // full in each. A chunk of kind "file" gets no ranges and thus shows everything.
      const { additions, deletions, kind, newRange, oldRange } = chunk
      place(placed, group, prefix => ({
        key: `${prefix}:chunk:${id}`,
        sourceKey: sourceKey!,
        file: { ...file, additions, deletions },
        ...(kind !== 'file' && { visibleRanges: [{ oldRange, newRange }] }),
      }))
    }
  }
  groups.forEach(({ chunkIds = [] }, index) => take(index, chunkIds))
  take(-1, otherChunkIds)
  // Chunks that nobody named follow the listed other ones. The keys are copied first because
  // `take` deletes from the map while it loops.
  take(-1, [...left.keys()])
  // Files without any chunk would otherwise vanish from the view, so they are added whole to the
  // last group.
  const known = new Set(chunks.map(fileChangeKey))
  for (const [sourceKey, file] of fileOf)
    if (!known.has(sourceKey))
      place(placed, -1, prefix => ({ key: `${prefix}:file:${sourceKey}`, sourceKey, file }))
  return placed
}

/** The groups of a diff, with the files and chunks that belong to none in the last one. */
export function buildSemanticGroups(source: {
  files: readonly DiffFile[]
  headSha: string | null
  grouping: SemanticGrouping | null
  chunks: readonly SemanticChunk[] | null
  mode: 'tree' | 'flat'
}): SemanticGroup[] {
  const { chunks, files, grouping, headSha, mode } = source
  if (!grouping || !files.length) return []
  // Until chunks are available even a newer grouping is placed by paths, and groups that list no
  // paths then receive nothing.
  const byChunks = chunks && (grouping.formatVersion ?? 0) >= CHUNK_FORMAT
  const placed = byChunks ? groupFilesByChunks(files, grouping, chunks) : groupFilesByPaths(files, grouping)
  const inTreeOrder = <T extends { file: DiffFile }>(items: T[]) =>
    mode === 'tree' ? sortByPathSegments(items, ({ file }) => file.path) : items

  // Key and colour come from the position in the grouping, so dropping an empty group doesn't
  // shift those of the others.
  const specs = grouping.groups.map(({ label, rationale }, index) => {
    return { at: index as number | typeof OTHER_SEMANTIC_GROUP, label, rationale, color: commitColor(index) }
  })
  const other = { label: 'Other changes', rationale: '', color: 'var(--ui-text-muted)' }
  return [...specs, { at: OTHER_SEMANTIC_GROUP, ...other } as const].flatMap(({ at, ...spec }) => {
    const own = placed.get(at)
    if (!own) return []
    // Chunks keep the order the grouping gave them, even in tree mode; there only the file list is
    // sorted by path.
    const ordered = byChunks ? mergeAdjacentChunkEntries(own) : inTreeOrder(own)
    const accentColor = spec.color
    const viewerEntries = ordered.map(entry => ({ ...entry, revision: headSha, accentColor }))
    const fileEntries = inTreeOrder(groupFileEntries(viewerEntries))
    const counts = sumChanges(fileEntries.map(({ file }) => file))
    const shown = { viewerEntries, fileEntries, files: fileEntries.map(({ file }) => file) }
    return { key: semanticGroupKey(at), ...spec, ...counts, ...shown }
  })
}
/**
 * Flattens the groups for the viewer, with a separator before the entries of each that carries the
 * group's own key.
 */
export const listSemanticEntries = (groups: readonly SemanticGroup[]): DiffViewerEntry[] =>
  groups.flatMap(({ color, key, label, viewerEntries }): DiffViewerEntry[] => [
    { kind: 'separator', key, label, accentColor: color },
    ...viewerEntries,
  ])
export const countViewed = (files: readonly Pick<DiffFile, 'path'>[], viewed: ReadonlySet<string>): number =>
  files.filter(({ path }) => viewed.has(path)).length

/** Lines of context around a chunk. */
const CONTEXT = 3
export function isNearVisibleRanges(
  ranges: readonly DiffVisibleRange[] | undefined,
  side: string,
  line: number,
): boolean {
  if (!ranges) return true
  return ranges.some(({ newRange, oldRange }) => {
    const range = side === 'old' ? oldRange : newRange
    return !!range && line >= range.start - CONTEXT && line < range.start + range.count + CONTEXT
  })
}
/** Keeps only those threads whose lines are visible in an entry of the diff. */
function filterAnchorsToVisibleRanges(
  lines: ReadonlyMap<string, LineThreadSummary>,
  ranges: readonly DiffVisibleRange[] | undefined,
): ReadonlyMap<string, LineThreadSummary> {
  if (!ranges) return lines
  return new Map(
    [...lines].filter(([key]) => {
      // Keys have the form "new:14", the side before the line number.
      const [side, line] = key.split(':')
      return isNearVisibleRanges(ranges, side!, Number(line))
    }),
  )
}
/**
 * Looks threads up by file and stores them by entry. A thread near chunks in two entries appears
 * in both, and one near none is left out.
 */
export function placeThreads(
  entries: readonly SemanticViewerEntry[],
  summaries: LineThreadSummaries,
): LineThreadSummaries {
  const placed = new Map<string, ReadonlyMap<string, LineThreadSummary>>()
  for (const { key, sourceKey, visibleRanges } of entries) {
    const lines = summaries.get(sourceKey)
    const own = lines && filterAnchorsToVisibleRanges(lines, visibleRanges)
    // Entries without threads get no key, rather than an empty map.
    if (own?.size) placed.set(key, own)
  }
  return placed
}
