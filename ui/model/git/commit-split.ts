/*
 * Prepares a plan that splits changes into commits for display. `groupCommits` gives each chunk to
 * one commit or to the rest, and its result goes into both `listSections`, which counts files and
 * chunks per commit, and `listEntries`, which makes the list for the diff viewer. The groups are
 * matched to commits by index, so all three need the same plan with its commits in the same order.
 * Sections and separators use the same keys and colours, so that one can be found from the other.
 */
import type {
  GitCommitSplitChunk,
  GitCommitSplitCommit,
  GitCommitSplitPlan,
  GitCommitSplitSnapshot,
} from '@shared/contract/commit-split.ts'
import { type DiffFile, type DiffFileEntry, type DiffViewerEntry, fileChangeKey } from './diff-types.ts'

export type CommitSplitViewState =
  | 'loading'
  | 'empty'
  | 'drafting'
  | 'interrupted'
  | 'ready'
  | 'applying'
  | 'applied'
  | 'failed'

/**
 * Applying overrides whatever the plan says. An undefined plan is still loading, while null means
 * that there is none. A plan that is `drafting` but has no progress counts as interrupted.
 */
export function commitSplitViewState(
  plan: GitCommitSplitPlan | null | undefined,
  isApplying: boolean,
): CommitSplitViewState {
  if (isApplying) return 'applying'
  if (plan === undefined) return 'loading'
  if (plan === null) return 'empty'
  return plan.status === 'drafting' && !plan.progress ? 'interrupted' : plan.status
}

export const commitSubject = (message: string): string => message.split('\n')[0]!.trim()
const commitBody = (message: string): string => message.split('\n').slice(1).join('\n').trim()

const GOLDEN_ANGLE = 137.508
/**
 * Steps of the golden angle keep neighbouring commits far apart in hue: 0, 137.5, 275, then 52.5
 * after passing 360.
 */
const HUES = Array.from({ length: 32 }, (_, i) => Math.round(((i * GOLDEN_ANGLE) % 360) * 10) / 10)
// The first hue would be red, which looks like a deletion in a diff.
;[HUES[0], HUES[10]] = [HUES[10]!, HUES[0]!]
/**
 * Colours repeat from the 33rd commit on.
 */
export const commitColor = (index: number): string =>
  `oklch(var(--app-category-l) var(--app-category-c) ${HUES[index % HUES.length]})`
const REST_COLOR = 'var(--ui-text-muted)'
const REST = 'commit-split:uncommitted'
const keyOf = ({ id }: GitCommitSplitCommit) => `commit-split:${id}`

interface ChunkGroups {
  groups: DiffFileEntry[][]
  other: DiffFileEntry[]
}
/** Distributes the files' chunks over the groups. A chunk that several groups name goes to the first of them. */
function groupChangedChunks(
  files: readonly DiffFile[],
  groups: readonly { chunkIds?: readonly string[] }[],
  chunks: readonly GitCommitSplitChunk[],
  prefixes: { group: (index: number) => string; other: string },
): ChunkGroups {
  const order = new Map(files.map((file, index) => [fileChangeKey(file), index]))
  // Chunks of files that aren't in the list are dropped here. The lookups in `order` below rely on
  // this when they assume a result.
  const usable = chunks.filter(chunk => order.has(fileChangeKey(chunk)))
  const byId = new Map(usable.map(chunk => [chunk.id, chunk]))
  // Makes one entry per file from the given chunks, in the order of `files` and not of the chunks.
  // The counts of the file are replaced by the sums of these chunks.
  function entriesOf(prefix: string, taken: readonly GitCommitSplitChunk[]): DiffFileEntry[] {
    const chunksByFile = new Map<string, GitCommitSplitChunk[]>()
    for (const chunk of taken) {
      const key = fileChangeKey(chunk)
      const own = chunksByFile.get(key)
      if (own) own.push(chunk)
      else chunksByFile.set(key, [chunk])
    }
    const shown = [...chunksByFile].toSorted(([a], [b]) => order.get(a)! - order.get(b)!)
    return shown.map(([sourceKey, own]) => {
      const sum = (key: 'additions' | 'deletions') => own.reduce((total, chunk) => total + chunk[key], 0)
      // A chunk of kind `file` stands for the whole file, so the entry then gets no ranges, even
      // if it has hunks too.
      const isWhole = own.some(({ kind }) => kind === 'file')
      return {
        key: `${prefix}:file:${sourceKey}`,
        sourceKey,
        file: { ...files[order.get(sourceKey)!]!, additions: sum('additions'), deletions: sum('deletions') },
        ...(!isWhole && {
          visibleRanges: own.map(({ newRange, oldRange }) => ({ oldRange, newRange })),
        }),
      }
    })
  }
  // Shared by all groups and filled while they are built in order, which is what lets the first
  // one win. If two commits name `a1`, the second finds it placed and skips it. Ids without a
  // usable chunk are skipped as well.
  const placed = new Set<string>()
  const grouped = groups.map(({ chunkIds = [] }, index) => {
    const taken = chunkIds.flatMap(id => {
      const chunk = placed.has(id) ? undefined : byId.get(id)
      if (chunk) placed.add(id)
      return chunk ?? []
    })
    return entriesOf(prefixes.group(index), taken)
  })
  // Must come after the groups are built, because only then does `placed` hold every chunk that
  // was given away.
  const rest = usable.filter(({ id }) => !placed.has(id))
  // A file without chunks can't be in any group. It is added to the rest whole, with its own
  // counts, so that it doesn't vanish from the view.
  const named = new Set(usable.map(fileChangeKey))
  const whole = files
    .filter(file => !named.has(fileChangeKey(file)))
    .map(file => ({ key: fileChangeKey(file), sourceKey: fileChangeKey(file), file }))
  return { groups: grouped, other: [...entriesOf(prefixes.other, rest), ...whole] }
}

/** A commit of the plan. `commit` is null for the changes that are in none. */
export interface CommitSplitSection {
  key: string
  commit: GitCommitSplitCommit | null
  fileCount: number
  chunkCount: number
  color: string
}
export const groupCommits = (
  { commits }: Pick<GitCommitSplitPlan, 'commits'>,
  { chunks, files }: GitCommitSplitSnapshot,
): ChunkGroups =>
  groupChangedChunks(files, commits, chunks, { group: index => keyOf(commits[index]!), other: REST })

export function listSections(
  { commits }: GitCommitSplitPlan,
  snapshot: GitCommitSplitSnapshot | null,
  groups: ChunkGroups | null,
): CommitSplitSection[] {
  // Without a snapshot the commits are still listed, with counts of 0.
  const chunks = snapshot?.chunks ?? []
  const byId = new Map(chunks.map(chunk => [chunk.id, chunk]))
  const sections = commits.map((commit, index): CommitSplitSection => {
    const own = commit.chunkIds.flatMap(id => byId.get(id) ?? [])
    const fileCount = new Set(own.map(fileChangeKey)).size
    return { key: keyOf(commit), commit, fileCount, chunkCount: own.length, color: commitColor(index) }
  })
  // The section for the rest appears only if something is left over. Its file count includes files
  // without chunks: with one free chunk in `b` and none for `c`, it has 2 files and 1 chunk.
  if (!groups?.other.length) return sections
  const taken = new Set(commits.flatMap(({ chunkIds }) => chunkIds))
  const chunkCount = chunks.filter(({ id }) => !taken.has(id)).length
  return [
    ...sections,
    { key: REST, commit: null, fileCount: groups.other.length, chunkCount, color: REST_COLOR },
  ]
}
/** The commits one below the other, each followed by its files. */
export function listEntries({ commits }: GitCommitSplitPlan, groups: ChunkGroups | null): DiffViewerEntry[] {
  if (!groups) return []
  const colored = (entries: readonly DiffFileEntry[], accentColor: string) =>
    entries.map(entry => ({ ...entry, accentColor }))
  const shown = commits.flatMap((commit, index): DiffViewerEntry[] => {
    const files = groups.groups[index] ?? []
    // A commit without files is left out, but the others keep their numbers: if the second of
    // three is empty, the labels begin with “1.” and “3.”.
    if (!files.length) return []
    const description = commitBody(commit.message)
    const accentColor = commitColor(index)
    const label = `${index + 1}. ${commitSubject(commit.message)}`
    return [
      { kind: 'separator', key: keyOf(commit), label, ...(description && { description }), accentColor },
      ...colored(files, accentColor),
    ]
  })
  if (!groups.other.length) return shown
  const rest = { kind: 'separator', key: REST, label: 'Uncommitted', accentColor: REST_COLOR } as const
  return [...shown, rest, ...colored(groups.other, REST_COLOR)]
}
