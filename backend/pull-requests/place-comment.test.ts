import { expect, test } from 'vitest'
import { TestRepository } from '../git/test-repository.ts'
import { readLineMoves } from './git/pull-heads.ts'
import { moveLine, nearLine, placeComment } from './place-comment.ts'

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

test.each([
  [1, 1],
  [2, null],
  [3, 3],
  [4, 4],
  [5, 7],
])('line %i moves to line %s', (before, now) => {
  const moves = [
    { start: 2, was: 1, now: 1 },
    { start: 4, was: 0, now: 2 },
  ]
  expect(moveLine(moves, before)).toBe(now)
  expect(nearLine(moves, before)).toBe(now ?? before)
})

test('all lines of a renamed file are gone, and those of another file are not', async () => {
  const repo = new TestRepository()
  repo.write('old.txt', 'one\ntwo\n')
  repo.write('other.txt', 'one\ntwo\n')
  const from = repo.commit('first')
  repo.git('mv', 'old.txt', 'new.txt')
  const to = repo.commit('renamed')
  const follow = async (path: string) =>
    moveLine((await readLineMoves({ cwd: repo.cwd, from, to, path }))![path], 2)
  expect([await follow('old.txt'), await follow('other.txt')]).toEqual([null, 2])
  await repo.remove()
})
