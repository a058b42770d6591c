/*
 * Checks `keepPlaces` with lists written as short texts, giving the order before, the order now
 * and the order expected.
 */
import { expect, test } from 'vitest'
import { keepPlaces } from './keep-places.ts'

/** Writes groups as "name: rows". */
const read = (text: string) =>
  text.split(' | ').map(group => {
    // Each character is a row: `Asks: ca` has rows c and a, and `One:` has none.
    const [label, rows = ''] = group.split(':')
    return { label: label!, rows: [...rows.trim()] }
  })
test.each([
  ['a row that moved to the top', 'Today: abc', 'Today: cab', 'Today: abc'],
  ['a row that moved to another group', 'Asks: a | Today: bc', 'Asks: ca | Today: b', 'Asks: a | Today: bc'],
  ['the last row of a group', 'Asks: a | Today: b', 'Today: ab', 'Asks: a | Today: b'],
  ['a new row', 'Today: ab', 'Today: nba', 'Today: abn'],
  ['a new group', 'Today: ab', 'Asks: n | Today: ab', 'Today: ab | Asks: n'],
  ['a row that is gone', 'Today: abc', 'Today: ca', 'Today: ac'],
  ['a group that is gone', 'Asks: a | Today: b', 'Today: b', 'Today: b'],
  ['a group without rows', 'One: | Two: a', 'One: | Two: a', 'One: | Two: a'],
])('while somebody is about to press a row, the others stay in place: %s', (_, before, now, expected) => {
  // `settle` and `holdsNew` keep their defaults, so rows that are gone drop out and new ones are
  // appended.
  const places = keepPlaces(
    read(before),
    read(now),
    (row: string) => row,
    ({ label }) => label,
  )
  expect(places).toEqual(read(expected))
})
