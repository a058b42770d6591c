/*
 * Runs the conflict functions on one small merged text with two conflicts and on a few special
 * ones. Expected values are line numbers counted from 1 and whole texts, so a shift by a single
 * line fails.
 */
import { expect, test } from 'vitest'
import {
  findConflictsInSide,
  findLoadedHunks,
  hasConflictMarkers,
  parseConflictHunks,
  replaceConflictSide,
  resolveAllConflictHunks,
  resolveConflictHunk,
} from './conflict-hunks.ts'

const block = (ours: string, theirs: string) => `<<<<<<< HEAD\n${ours}=======\n${theirs}>>>>>>> fix/one\n`
const text = `top\n${block('a\n', 'b\nc\n')}middle\n=======\n${block('', 'd\n')}end\n`

test('finds whole conflicts only', () => {
  const [first, second] = parseConflictHunks(text)
  expect(first).toMatchObject({
    startLine: 2,
    endLine: 7,
    ours: 'a',
    theirs: 'b\nc',
    oursLabel: 'HEAD',
    theirsLabel: 'fix/one',
  })
  expect(second).toMatchObject({ index: 1, oursLineCount: 0, theirsLineCount: 1 })
  expect(parseConflictHunks('<<<<<<< a\n=======\n')).toEqual([])
})

test('longer markers enclose lines that look like a divider', () => {
  // Eight signs open this conflict, so only a line of exactly eight equals signs divides it, and
  // the line of seven stays in our side.
  const [hunk] = parseConflictHunks('<<<<<<<< HEAD\nPears\n=======\n========\nApples\n>>>>>>>> fix\n')
  expect(hunk).toMatchObject({
    ours: 'Pears\n=======',
    theirs: 'Apples',
    oursLabel: 'HEAD',
    theirsLabel: 'fix',
  })
})

test('an empty line counts as a line of its side of the conflict', () => {
  const [hunk] = parseConflictHunks(block('\n', 'a\n'))
  expect(hunk).toMatchObject({ oursLineCount: 1, ours: '' })
  expect(resolveConflictHunk(block('\n', 'a\n'), 0, 'both')).toBe('\na\n')
})

test('takes one side, the other or both, and leaves all else as it is', () => {
  const once = resolveConflictHunk(text, 0, 'both')
  expect(once.startsWith('top\na\nb\nc\nmiddle\n=======\n<<<<<<<')).toBe(true)
  // There is no conflict with index 5, so the text comes back unchanged.
  expect(resolveConflictHunk(text, 5, 'ours')).toBe(text)
  expect(resolveAllConflictHunks(text, 'ours')).toBe('top\na\nmiddle\n=======\nend\n')
  expect(resolveAllConflictHunks(text, 'theirs')).toBe('top\nb\nc\nmiddle\n=======\nd\nend\n')
  expect([hasConflictMarkers('a\n>>>>>>> fix\n'), hasConflictMarkers('a\n=======\n')]).toEqual([true, false])
})

test('an emptied conflict finds its lines in the loaded text, also after an earlier conflict was resolved', () => {
  const conflict = (n: number) => ['<<<<<<< ours', `ours ${n}`, '=======', `theirs ${n}`, '>>>>>>> theirs']
  const loaded = ['a', ...conflict(1), 'b', ...conflict(2), 'c'].join('\n')
  const settled = resolveConflictHunk(loaded, 0, 'ours')
  // Once the first conflict is settled, the second has index 0. With both sides emptied only the
  // neighbours can identify it: 'b' above and 'c' below match the second loaded conflict, while
  // the first matches neither.
  const emptied = replaceConflictSide(replaceConflictSide(settled, 0, 'ours', []), 0, 'theirs', [])
  expect(findLoadedHunks(loaded, emptied)[0]).toMatchObject({ ours: 'ours 2', theirs: 'theirs 2' })
})

test('findConflictsInSide counts lines in the file of that side, whatever the other side changed above', () => {
  const merged = `new\n${text.replace('top\n', '')}`
  expect(findConflictsInSide(merged, 'ours', 'top\na\nmiddle\n=======\nend\n')).toEqual([
    { start: 2, count: 1 },
    { start: 5, count: 0 },
  ])
  expect(findConflictsInSide(merged, 'theirs', 'new\nb\nc\nmiddle\n=======\nd\nend\n')).toEqual([
    { start: 2, count: 2 },
    { start: 6, count: 1 },
  ])
  expect(findConflictsInSide(`new\n${text}`, 'ours', 'top\na\nmiddle\n=======\nend\n')[0]!.start).toBe(2)
})
