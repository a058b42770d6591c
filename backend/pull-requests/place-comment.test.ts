import { expect, test } from 'vitest'
import { placeComment } from './place-comment.ts'

// A diff in which line 2 was replaced, and two lines were added after line 4.
const shown = {
  'a.txt': { previousPath: 'old.txt', hunks: [{ oldStart: 1, newStart: 1, marks: ' -+  ++ ' }] },
}
const comment = { path: 'a.txt', body: 'x' }

test.each([
  ['RIGHT', 2, { mark: '+', oldLine: 3, newLine: 2 }],
  ['LEFT', 2, { mark: '-', oldLine: 2, newLine: 2 }],
  ['RIGHT', 7, { mark: ' ', oldLine: 5, newLine: 7 }],
] as const)('a comment at %s %i gets the line numbers of both files', (side, line, at) => {
  expect(placeComment(shown, { ...comment, side, line })).toMatchObject({ at, previousPath: 'old.txt' })
})
test('a line that the diff does not show is refused by name', () => {
  const place = () => placeComment(shown, { ...comment, side: 'RIGHT', line: 30 })
  expect(place).toThrow('Line 30 of a.txt is no longer part of the changes')
})
