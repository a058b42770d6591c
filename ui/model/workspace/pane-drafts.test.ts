/*
 * Checks which stored drafts `normalizePaneDrafts` lets through and how it changes their text. The
 * tests pass raw records with a pane id, a path and a value; the first part of the path picks the
 * rule that the value must meet. A rejected draft is absent from the result, so two of the tests
 * look only at its length.
 */
import { expect, test } from 'vitest'
import { createUploadPlaceholder } from '../pull-requests/upload-placeholders.ts'
import { normalizePaneDrafts } from './pane-drafts.ts'

test('a restored text contains no placeholders of unfinished uploads', () => {
  const waiting = createUploadPlaceholder('a.png')
  const anchor = { path: 'a.ts', line: 3, side: 'RIGHT' }
  const draft = (path: string[], value: unknown) => ({ paneId: 'p', path, value })
  // The placeholder stands in a bare string, an object and nested arrays, because the removal
  // descends through all of them. The last draft holds nothing else, so it becomes blank and is
  // dropped: four go in, three come out.
  const stored = [
    draft(['pull-request-conversation', 'body'], `See\n${waiting}\nbelow`),
    draft(['pull-request', 'review-input', 'composer'], { anchor, body: `Why?\n${waiting}` }),
    draft(['pull-request', 'review-input', 'replies'], [[5, `${waiting}\nYes`]]),
    draft(['pull-request-review-summary'], waiting),
  ]
  expect(normalizePaneDrafts(stored).map(({ value }) => value)).toEqual([
    'See\nbelow',
    { anchor, body: 'Why?\n' },
    [[5, 'Yes']],
  ])
})

test('edits of a review selection and of a plan are restored, invalid ones are not', () => {
  const keeps = (field: readonly string[], value: unknown) =>
    normalizePaneDrafts([{ paneId: 'p', path: ['task', 't', 'p', ...field], value }]).length > 0
  const pick = { selected: true, choice: 'Drop it', note: 'Nobody signs here' }
  const edit = { key: 'a', title: 'A', size: 's', plan: '' }
  // A pick may have a null choice, but its note must be a string.
  expect(keeps(['fix-picks', 'r1 r2'], { 'r1:0': pick, 'r2:0': { ...pick, choice: null } })).toBe(true)
  expect(keeps(['proposal', 'x', 'edits'], { a: edit })).toBe(true)
  expect(keeps(['fix-picks', 'r1'], { 'r1:0': { ...pick, note: 3 } })).toBe(false)
  expect(keeps(['proposal', 'x', 'edits'], { a: { ...edit, title: null } })).toBe(false)
  // A record under any other field of a task has no check that could accept it, so it is rejected
  // although it contains text.
  expect(keeps(['link-pull-request'], { text: 'acme/app#1', open: true })).toBe(false)
})

test('the draft of a pull request is restored if it contains text', () => {
  const path = ['pull-request-dialog', '/shop', 'discounts', 'new']
  const keeps = (value: unknown) => normalizePaneDrafts([{ paneId: '', path, value }]).length > 0
  expect(keeps({ title: 'Discounts', reviewers: ['kim'], draft: true })).toBe(true)
  // A boolean alone is not text, so this form counts as empty.
  expect(keeps({ draft: true })).toBe(false)
  // One list element that isn't text rejects the whole form, despite its title.
  expect(keeps({ title: 'Discounts', reviewers: [{}] })).toBe(false)
})

test('edits of automations, planned commits and documents of artifacts are restored', () => {
  const graph = { nodes: [], edges: [], viewport: null }
  // The document is kept because its draft differs from its baseline; that the draft is incomplete
  // JSON doesn't matter.
  const drafts = [
    { path: ['automation', 'a', 'graph'], value: { graph, base: graph } },
    { path: ['commit-split', '/shop'], value: { id: 'c', text: 'Round the cents' } },
    { path: ['artifact-data', 'a', 'entries', 'd'], value: { draft: '{"a', baseline: '{}', stale: false } },
  ].map(draft => ({ paneId: 'p', ...draft }))
  expect(normalizePaneDrafts(drafts)).toEqual(drafts)
})
