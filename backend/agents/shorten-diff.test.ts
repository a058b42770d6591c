/*
 * Shortens large diffs and compares the changed lines of the result with those of the full diff.
 * Each line is compared along with its kind, so an unchanged line that the cut made look added or
 * removed would fail.
 */
import type { FileDiff } from '@shared/ai/session-records.ts'
import { diffTextLines } from '@shared/line-diff.ts'
import { expect, test } from 'vitest'
import { shortenDiff } from './shorten-diff.ts'

const file = (count: number, line: (i: number) => string) => Array.from({ length: count }, (_, i) => line(i))
const long = file(3000, i => `const value${i} = ${i}\n`)
const changed = (oldText: string | null, newText: string) =>
  diffTextLines(oldText, newText)
    .filter(({ kind }) => kind !== 'context')
    .map(({ kind, text }) => `${kind} ${text}`)

// With a single group in the pattern, $17 means group 1 and then a 7, so value17 becomes
// renamed17.
test.each([
  ['two changes far apart', long.join(''), `// First\n// Second\n${long.toSpliced(2900, 1).join('')}`],
  ['a change on every tenth line', long.join(''), long.join('').replaceAll(/value(\d*)7 /g, 'renamed$17 ')],
  ['a new file', null, long.join('')],
  ['another text', long.join(''), file(3000, i => `let other${i} = ${i}\n`).join('')],
])('a shortened diff has only changes of the full one: %s', (_, oldText, newText) => {
  const all = changed(oldText, newText)
  const short: FileDiff = shortenDiff({ path: 'a.ts', oldText, newText })
  const shown = changed(short.oldText, short.newText)
  expect(short.newText.length).toBeLessThanOrEqual(16_000)
  expect(shown.length).toBeGreaterThan(0)
  expect(shown.filter(line => !all.includes(line))).toEqual([])
  // The counts cover the full diff, including changes that were cut off.
  expect(short.additions! + short.deletions!).toBe(all.length)
})
