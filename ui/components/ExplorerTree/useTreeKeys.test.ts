/*
 * Checks which row id is focused after Enter lengthens or shortens a list, using plain row objects
 * and no elements.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { type TreeRow, useTreeKeys } from './useTreeKeys.ts'

afterEach(() => vi.unstubAllGlobals())

test('the keyboard stays where a list grows and shrinks', async () => {
  vi.stubGlobal('requestAnimationFrame', (done: () => void) => setTimeout(done))
  // `list(2)` has four rows with "toggle" at index 2; `list(200)` has 202 with "toggle" at index
  // 200.
  const list = (count: number): TreeRow[] =>
    [...Array.from({ length: count }, (_, i) => `row ${i}`), 'toggle', 'next'].map(id => ({ id, depth: 1 }))
  let rows = list(2)
  const { handleKey, focusedId, focusRow } = useTreeKeys<TreeRow>({
    rows: () => rows,
    labelOf: row => row.id,
    reveal: () => {},
    elementOf: () => null,
    activate: () => (rows = list(rows.length > 4 ? 2 : 200)),
    setExpanded: () => {},
    pageSize: () => 10,
  })
  const pressEnter = () =>
    handleKey({ key: 'Enter', preventDefault() {}, stopPropagation() {} } as unknown as KeyboardEvent)

  await focusRow(2)
  pressEnter()
  // Index 2 keeps the focus, though another row is there now.
  await expect.poll(() => focusedId.value).toBe('row 2')
  await focusRow(200)
  pressEnter()
  await expect.poll(() => rows.length).toBe(4)
  expect(focusedId.value).toBe('toggle')
})
