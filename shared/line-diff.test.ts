/*
 * Checks line diffs against fixed examples, against a simple reference algorithm on random texts,
 * and against a time limit on large ones.
 */
import { expect, test } from 'vitest'
import { countLineChanges, type DiffLine, diffTextLines } from './line-diff.ts'

const MARKS = { context: ' ', removed: '-', added: '+' }
const draw = (lines: DiffLine[]) =>
  lines.map(
    ({ kind, text, oldNumber, newNumber }) => `${MARKS[kind]}${text}:${oldNumber ?? ''}/${newNumber ?? ''}`,
  )

test.each([
  [null, 'a\nb\n', ['+a:/1', '+b:/2']],
  ['a\nb\n', '', ['-a:1/', '-b:2/']],
  ['', '', []],
  ['a\nb\nc\n', 'a\nx\nc\n', [' a:1/1', '-b:2/', '+x:/2', ' c:3/3']],
  // A last line without a line feed differs from one that has it.
  ['a\nb', 'a\nb\n', [' a:1/1', '-b:2/', '+b:/2']],
  ['a\r\nb\n', 'a\r\nc\n', [' a\r:1/1', '-b:2/', '+c:/2']],
])('from %j to %j', (from, to, lines) => {
  expect(draw(diffTextLines(from, to))).toEqual(lines)
})

/** The smallest number of different lines, computed in a slow but simple way. */
function leastEdits(from: string[], to: string[]): number {
  // `row[j]` is the number of edits from the old lines read so far to the first j new ones. With
  // no old lines, that is j additions.
  let row = to.map((_, j) => j + 1)
  row.unshift(0)
  for (const line of from) {
    const next = [row[0]! + 1]
    // An equal line costs nothing. Otherwise one edit is added to the cheaper of removing the old
    // line and adding the new one, so a replaced line counts as two.
    for (let j = 0; j < to.length; j++)
      next.push(line === to[j] ? row[j]! : Math.min(row[j + 1]!, next[j]!) + 1)
    row = next
  }
  return row.at(-1)!
}

test('a diff has the smallest possible number of changed lines', () => {
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  let seed = 7
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  for (let round = 0; round < 400; round++) {
    // Up to 13 lines from an alphabet of two to six letters, so that many lines repeat and several
    // alignments compete.
    const text = () =>
      Array.from({ length: random(14) }, () => `${'abcdef'[random(2 + (round % 5))]}\n`).join('')
    const [from, to] = [text(), text()]
    const lines = diffTextLines(from, to)
    // Leaving out the added lines must restore the old text, and leaving out the removed ones the
    // new text.
    const side = (left: DiffLine['kind']) =>
      lines.flatMap(({ kind, text: line }) => (kind === left ? [] : `${line}\n`))
    expect(side('added').join('')).toBe(from)
    expect(side('removed').join('')).toBe(to)
    const { additions, deletions } = countLineChanges(from, to)
    expect(additions + deletions).toBe(leastEdits(from.match(/.\n/g) ?? [], to.match(/.\n/g) ?? []))
  }
})

test('large texts with few or scattered common lines are compared quickly', () => {
  // The first pair shares no line, so nothing is left to match. In the second, 7919 has no common
  // factor with 50,000, so each number occurs once, all lines are shared and the step limit has to
  // end the search.
  const text = (line: (i: number) => string | number) =>
    Array.from({ length: 50_000 }, (_, i) => `${line(i)}`).join('\n')
  const start = process.cpuUsage()
  countLineChanges(
    text(i => `a${i}`),
    text(i => `b${i}`),
  )
  // Both texts have the same lines in a different order.
  countLineChanges(
    text(i => i),
    text(i => (i * 7919) % 50_000),
  )
  // CPU time in milliseconds, so that waiting for other processes doesn't count.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000)
})
