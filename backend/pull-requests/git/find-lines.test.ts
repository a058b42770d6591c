import { expect, test } from 'vitest'
import { TestRepository } from '../../git/test-repository.ts'
import { findLines, moveLine } from './find-lines.ts'

test.each([
  [1, 1, false],
  [2, 2, true],
  [3, 3, false],
  [4, 4, false],
  [5, 7, false],
  // Lines 6 to 9 were deleted. The first line of a range must not come after its last one.
  [7, 8, true],
  [10, 8, false],
])('line %i moves to line %i', (before, line, isChanged) => {
  const changes = [
    { start: 2, was: 1, now: 1 },
    { start: 4, was: 0, now: 2 },
    { start: 6, was: 4, now: 0 },
  ]
  expect(moveLine(changes, before)).toEqual({ line, isChanged })
})

test('lines are found again after a rename, and on the old side after the target branch was merged', async () => {
  const repo = new TestRepository()
  const lines = Array.from({ length: 20 }, (_, i) => `This is line ${i + 1}.`)
  const text = (first = '') => `${first}${lines.join('\n')}\n`
  repo.write('old.txt', text())
  repo.write('gone.txt', text().toUpperCase())
  repo.write('"quoted"\t\\.txt', text())
  repo.commit('begin')
  repo.git('switch', '--quiet', '--create', 'feature')
  repo.git('mv', 'old.txt', 'mine.txt')
  repo.write('mine.txt', text().replace('line 20', 'the end'))
  repo.write('gone.txt', text().toUpperCase().replace('LINE 20', 'THE END'))
  const from = repo.commit('change the last lines')

  repo.git('switch', '--quiet', '-')
  repo.write('old.txt', text('A new one.\n'))
  const baseSha = repo.commit('insert a line')
  repo.git('switch', '--quiet', 'feature')
  repo.git('merge', '--quiet', '--no-edit', baseSha)
  repo.git('mv', 'mine.txt', 'new.txt')
  repo.git('rm', '--quiet', 'gone.txt')
  repo.write('"quoted"\t\\.txt', text('A new one.\n'))
  const to = repo.commit('rename and delete')

  const wanted = [
    { path: 'mine.txt', side: 'RIGHT', line: 5 },
    { path: 'mine.txt', side: 'LEFT', line: 6 },
    { path: 'gone.txt', side: 'RIGHT', line: 5 },
    { path: 'gone.txt', side: 'LEFT', line: 5 },
    { path: '"quoted"\t\\.txt', side: 'RIGHT', line: 5 },
  ] as const
  expect(await findLines({ cwd: repo.cwd, baseSha, from, to, lines: wanted })).toMatchObject([
    { path: 'new.txt', line: 6, isChanged: false },
    { path: 'new.txt', line: 7, isChanged: false },
    { path: 'gone.txt', isChanged: true },
    { path: 'gone.txt', line: 5, isChanged: false },
    { line: 6, isChanged: false },
  ])
  await repo.remove()
})
