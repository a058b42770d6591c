/*
 * Sends edited texts through a draft and back against a 2000-line file, and checks that the draft
 * stays small, survives storage and is refused once the loaded text differs.
 */
import { expect, it } from 'vitest'
import { makeConflictDraft, readConflictDraft, restoreConflictDrafts } from './conflict-drafts.ts'

const place = { cwd: '/shop', path: 'cart.ts' }
const lines = Array.from({ length: 2000 }, (_, n) => `line ${n}\n`)
const edited = (edits: Record<number, string>) => lines.map((line, n) => edits[n] ?? line).join('')

it.each([
  ['one word', edited({ 900: 'line of ours\n' })],
  ['the first and the last line', edited({ 0: '', 1999: 'the end' })],
  ['repeated lines', edited({ 3: 'line 3\nline 3\n', 4: 'line 3\n' })],
  ['nothing', edited({})],
  ['all text', ''],
])('a draft holds only what was edited: %s', (_, text) => {
  const draft = makeConflictDraft(place, lines.join(''), text)
  expect(readConflictDraft(draft, lines.join(''))).toBe(text)
  expect(readConflictDraft(draft, edited({ 5: 'written by another program\n' }))).toBeNull()
  expect(JSON.stringify(draft).length).toBeLessThan(200)
  // This entry holds whole texts and no changes, so restoring rebuilds the same draft from it. The
  // string 'broken' has no cwd and is dropped.
  const earlier = { ...place, before: lines.join(''), text }
  expect(restoreConflictDrafts(JSON.parse(JSON.stringify([draft, earlier, 'broken'])))).toEqual([
    draft,
    draft,
  ])
})
