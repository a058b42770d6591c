/*
 * Checks how a menu is flattened into sheet rows and when it counts as empty.
 */
import { expect, test } from 'vitest'
import { buildSheetRows, hasMenuItems } from './touch-sheet.ts'

test('a menu becomes one list, with separators between groups and submenus below their labels', () => {
  const rows = buildSheetRows([
    [{ label: 'Open' }, { type: 'separator' }, { label: 'Move to', children: [[{ label: 'Archive' }]] }],
    [{ label: 'Delete' }],
  ])
  const texts = rows.map(row =>
    row.kind === 'item' ? `${row.nested ? '> ' : ''}${row.item.label}` : row.kind,
  )
  // The separator within the first group gives no row; the one here stands between the two groups.
  expect(texts).toEqual(['Open', 'label', '> Archive', 'separator', 'Delete'])
  // A repeated key would make the set smaller than the list.
  expect(new Set(rows.map(({ key }) => key)).size).toBe(rows.length)
})

test('a menu with empty groups has no items', () => {
  expect([undefined, [], [[], []], [[], [{ label: 'Open' }]]].map(hasMenuItems)).toEqual([
    false,
    false,
    false,
    true,
  ])
})
