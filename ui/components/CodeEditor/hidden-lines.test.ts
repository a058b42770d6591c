import { EditorState, type TransactionSpec } from '@codemirror/state'
import { expect, test } from 'vitest'
import { conflictMergedLineHighlights, parseConflictHunks } from '@/model/git/conflict-hunks.ts'
import { guardHiddenLines, removeLineKeys } from './hidden-lines.ts'
import { lineHighlightField, setLineHighlights } from './line-highlights.ts'

const MARKED = '<<<<<<< HEAD\nA tiny shop.\n=======\nA big shop.\n>>>>>>> other\nend'
function open(doc = MARKED, at = 0): EditorState {
  const state = EditorState.create({ doc, extensions: [lineHighlightField, guardHiddenLines] })
  const highlights = conflictMergedLineHighlights(parseConflictHunks(doc), 0)
  const effects = setLineHighlights.of(highlights)
  return state.update({ effects, selection: { anchor: at } }).state
}
const edit = (spec: TransactionSpec) => open().update(spec).state.doc.toString()

test('hidden conflict markers survive all edits around them', () => {
  const [tiny, big] = [MARKED.indexOf('A tiny'), MARKED.indexOf('A big')]
  // Neither Backspace after a hidden marker nor Delete before one may remove anything.
  expect(edit({ changes: { from: big - 1, to: big } })).toBe(MARKED)
  expect(edit({ changes: { from: big - 9, to: big - 8 } })).toBe(MARKED)
  expect(edit({ changes: { from: tiny, to: tiny + 6, insert: 'One' } })).toBe(MARKED.replace('A tiny', 'One'))
  // Replacing a selection that includes a hidden marker keeps this marker.
  expect(edit({ changes: { from: tiny + 7, to: big + 6, insert: 'inn' } })).toBe(
    '<<<<<<< HEAD\nA tiny inn\n=======\nshop.\n>>>>>>> other\nend',
  )
  expect(parseConflictHunks(edit({ changes: { from: 0, to: MARKED.length, insert: 'new' } }))).toHaveLength(1)
})

test('deleting a whole selected line leaves no empty one, and typing continues in the next line', () => {
  const [tiny, divider, big, last] = ['A tiny', '=====', 'A big', 'end'].map(text => MARKED.indexOf(text))
  for (const { from, to, line } of [
    { from: tiny!, to: big!, line: 'A tiny shop.\n' },
    { from: tiny!, to: divider!, line: 'A tiny shop.\n' },
    { from: big!, to: last!, line: 'A big shop.\n' },
  ]) {
    const state = open(MARKED, to).update({ changes: { from, to }, userEvent: 'delete' }).state
    expect(state.doc.toString()).toBe(MARKED.replace(line, ''))
    const written = state.update(state.replaceSelection('So: ')).state.doc.toString()
    expect(written).toMatch(from === tiny ? 'So: A big' : 'So: end')
  }
})

test('removing the last line of an empty side moves the cursor to the other side', () => {
  const doc = MARKED.replace('A big shop.', '')
  let state = open(doc, doc.indexOf('=======') + 8)
  const dispatch = (spec: TransactionSpec) => void (state = state.update(spec).state)
  expect(removeLineKeys[0]!.run!({ state, dispatch } as never)).toBe(true)
  dispatch(state.replaceSelection(' It grows.'))
  expect(state.doc.toString()).toBe('<<<<<<< HEAD\nA tiny shop. It grows.\n=======\n>>>>>>> other\nend')
})

test('text typed at the beginning goes below the hidden marker', () => {
  const state = open(MARKED, 0)
  expect(state.update(state.replaceSelection('So: ')).state.doc.line(2).text).toBe('So: A tiny shop.')
})
