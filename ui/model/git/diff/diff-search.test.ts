/*
 * Runs the search on a built section in both layouts and expects the same matches in the same
 * order.
 */
import { expect, test } from 'vitest'
import { diffLinesOf } from '../compare-texts.ts'
import type { DiffViewMode } from '../diff-types.ts'
import { buildFileSection } from './diff-rows.ts'
import { findDiffMatches } from './diff-search.ts'

/**
 * Enough unchanged lines to push `total hidden` out of the change's context and into a fold, where
 * the search must not find it.
 */
const FAR = Array.from({ length: 40 }, (_, i) => `far ${i}`)
const file = {
  path: 'a.ts',
  kind: 'modified',
  additions: 1,
  deletions: 1,
  oldText: ['total near', 'total = 1', ...FAR, 'total hidden', ''].join('\n'),
  newText: ['total near', 'sum = total + total', ...FAR, 'total hidden', ''].join('\n'),
} as const

test.each<DiffViewMode>(['unified', 'split'])(
  'finds what the rows of a %s diff show, each once',
  viewMode => {
    const section = buildFileSection({
      entry: { key: 'a', file },
      state: { status: 'ready', file },
      viewMode,
      collapsed: false,
      forcedLarge: false,
      shownDeleted: false,
      threads: undefined,
      fileCount: 1,
      linesOf: diffLinesOf,
    } as never)
    const found = findDiffMatches(section, /total/gu).map(({ end, line, side, start }) => [
      side,
      line,
      start,
      end,
    ])
    // The unchanged first line counts once, under its new number. The changed line matches once on
    // the old side and twice on the new one.
    expect(found).toEqual([
      ['new', 1, 0, 5],
      ['old', 2, 0, 5],
      ['new', 2, 6, 11],
      ['new', 2, 14, 19],
    ])
  },
)
