/*
 * Checks how chunks and files are spread over semantic groups and which diff entries receive a
 * line thread. The fixtures share three files and four chunks, and groups are reduced to short
 * strings so that order, counts and merging show up in one comparison.
 */
import { expect, test } from 'vitest'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { buildSemanticGroups, placeThreads, type SemanticGroup } from './groups.ts'

/**
 * Nine additions per file against two per chunk let the expected strings tell whole files from
 * chunks.
 */
const file = (path: string): DiffFile => ({
  path,
  previousPath: null,
  kind: 'modified',
  additions: 9,
  deletions: 9,
  binary: false,
})
const hunk = (id: string, path: string, start: number) => {
  const range = { start, count: 2 }
  return { id, path, previousPath: null, kind: 'hunk', additions: 2, deletions: 1, newRange: range } as const
}
const files = [file('b.ts'), file('a/c.ts'), file('late.ts')]
const chunks = [hunk('1', 'b.ts', 10), hunk('2', 'b.ts', 40), hunk('3', 'a/c.ts', 5), hunk('4', 'b.ts', 80)]
const describeGroups = (groups: readonly SemanticGroup[]) =>
  groups.map(({ fileEntries, key, label, viewerEntries }) => [
    key,
    label,
    viewerEntries.map(entry => `${entry.file.path} +${entry.file.additions}`).join(),
    fileEntries.map(entry => `${entry.file.path} ${entry.viewerKeys.length}`).join(),
  ])
/**
 * Without a format version the grouping is placed by paths, although chunks are passed too.
 */
const build = (groups: { label: string; chunkIds?: string[]; paths?: string[] }[], formatVersion?: number) =>
  buildSemanticGroups({
    files,
    headSha: 'head',
    grouping: { formatVersion, groups: groups.map(group => ({ rationale: '', ...group })) },
    chunks,
    mode: 'tree',
  })

test('chunks go to the first group that names them, and the rest comes last', () => {
  const groups = build(
    [
      { label: 'Gone', chunkIds: ['9'] },
      { label: 'One', chunkIds: ['1', '2', '3', '4'] },
      { label: 'Two', chunkIds: ['1'] },
    ],
    2,
  )
  // Chunks 1 and 2 are neighbours in b.ts and merge to +4; chunk 3 lies between, so chunk 4 stays
  // a separate entry. "Gone" and "Two" end up empty and vanish, yet "One" keeps index 1 in its
  // key.
  expect(describeGroups(groups)).toEqual([
    ['semantic-group:1', 'One', 'b.ts +4,a/c.ts +2,b.ts +2', 'a/c.ts 1,b.ts 2'],
    ['semantic-group:other', 'Other changes', 'late.ts +9', 'late.ts 1'],
  ])
  expect(describeGroups(build([{ label: 'Old', paths: ['b.ts'] }]))).toEqual([
    ['semantic-group:0', 'Old', 'b.ts +9', 'b.ts 1'],
    ['semantic-group:other', 'Other changes', 'a/c.ts +9,late.ts +9', 'a/c.ts 1,late.ts 1'],
  ])
})

test('a thread is shown with the chunk that it is close to', () => {
  const [first, other] = build([{ label: 'One', chunkIds: ['1'] }], 2)
  const lines = new Map(['new:6', 'new:7', 'new:14', 'new:15', 'new:41'].map(line => [line, {} as never]))
  const placed = placeThreads([...first!.viewerEntries, ...other!.viewerEntries], new Map([[':b.ts', lines]]))
  expect([...placed.values()].map(found => [...found.keys()])).toEqual([['new:7', 'new:14'], ['new:41']])
})
