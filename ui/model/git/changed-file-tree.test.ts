/*
 * Checks that the tree, its visible rows and the flat sort agree on one order.
 */
import { expect, test } from 'vitest'
import {
  buildChangedFileTree,
  collectTreeChanges,
  listFolderIds,
  sortByPathSegments,
  visibleTreeRows,
} from './changed-file-tree.ts'

const change = (path: string) => ({ path, additions: 2, deletions: 1 })

test('shows folders before files at every level, and lists the files in that order', () => {
  // `a` is both a file and a folder, `a/z.txt` comes twice, and `//` has no segments and so gives
  // no row.
  const changes = ['b.txt', 'a/z.txt', 'a/b/c.txt', 'A.txt', 'a', 'a/z.txt', '//'].map(change)
  const tree = buildChangedFileTree(changes)
  expect(
    visibleTreeRows(tree, new Set(listFolderIds(tree))).map(({ rowId, depth }) => [depth, rowId]),
  ).toEqual([
    [0, 'folder:a'],
    [1, 'folder:a/b'],
    [2, 'file:a/b/c.txt'],
    [1, 'file:a/z.txt'],
    [0, 'file:a'],
    [0, 'file:A.txt'],
    [0, 'file:b.txt'],
  ])
  // Two files of 2 and 1; the repeated path isn't added again.
  expect(tree[0]).toMatchObject({ additions: 4, deletions: 2 })
  const paths = collectTreeChanges(tree).map(({ path }) => path)
  expect(sortByPathSegments(paths.toReversed(), path => path)).toEqual(paths)
  // With all folders closed, only the top level is left.
  expect(visibleTreeRows(tree, new Set())).toHaveLength(4)
})
