import { EditorState, type Extension, Prec, RangeSet, type Text } from '@codemirror/state'
import { Decoration, EditorView, keymap, type KeyBinding } from '@codemirror/view'
import { listHidden, type HiddenLine } from './line-highlights.ts'

/**
 * Range of a hidden line, including the line breaks before and after it. Deleting a line break would join the line to its
 * neighbour.
 */
const around = ({ from, to }: HiddenLine, { length }: Text) =>
  [Math.max(0, from - 1), Math.min(to + 1, length)] as const

const findHidden = (state: EditorState, at: number) =>
  listHidden(state).find(({ from, to }) => at >= from && at <= to)
/** Returns the next visible position in this direction. If there is none, searches in the other one. */
function findSeen(state: EditorState, start: number, step: 1 | -1): number {
  let at = start
  for (let found = findHidden(state, at); found; found = findHidden(state, at)) {
    at = step < 0 ? found.from - 1 : found.to + 1
    if (at < 0 || at > state.doc.length) return step < 0 ? findSeen(state, 0, 1) : state.doc.length
  }
  return at
}

/** Excludes hidden lines from edits that would change them. */
const keepLines = EditorState.changeFilter.of(({ changes, newDoc, startState }) => {
  const { doc } = startState
  const lines = listHidden(startState)
  const isWhole = ({ from, to }: HiddenLine) => {
    const line = newDoc.lineAt(changes.mapPos(from, 1))
    return line.from === changes.mapPos(from, 1) && line.text === doc.sliceString(from, to)
  }
  if (lines.every(isWhole)) return true
  /** Whether the whole line before a hidden one is deleted. Its line break may go, too, because the previous one remains. */
  const isTakenOut = (end: number) => {
    let isWholeLine = false
    changes.iterChanges((from, to, _, __, inserted) => {
      if (from < end && to > end && !inserted.length) isWholeLine ||= doc.lineAt(from).from === from
    })
    return isWholeLine
  }
  const ranges: number[] = []
  for (const line of lines) {
    const [before, to] = around(line, doc)
    const from = isTakenOut(before) ? line.from : before
    if (ranges.length && from <= ranges.at(-1)!) ranges[ranges.length - 1] = to
    else ranges.push(from, to)
  }
  return ranges
})
/** Moves the cursor out of hidden lines. */
const leaveLines = EditorState.transactionFilter.of(transaction => {
  const { head, empty } = transaction.newSelection.main
  const line = empty ? findHidden(transaction.state, head) : undefined
  if (!line) return transaction
  const { doc } = transaction.state
  const isMovedUp = !transaction.docChanged && head < transaction.startState.selection.main.head
  const isUpward = line.from > 0 && (isMovedUp || line.to === doc.length)
  const anchor = findSeen(transaction.state, head, isUpward ? -1 : 1)
  return [transaction, { selection: { anchor }, sequential: true }]
})

/** Deletes an empty line beside a hidden one. Backspace and Delete can't join such lines. */
const removeEmptyLine =
  (step: 1 | -1) =>
  ({ dispatch, state }: Pick<EditorView, 'dispatch' | 'state'>): boolean => {
    const { doc, selection } = state
    const { head, empty } = selection.main
    const line = doc.lineAt(head)
    if (!empty || line.length || !findHidden(state, head + step)) return false
    const isLast = line.to === doc.length
    const changes = {
      from: isLast ? Math.max(0, line.from - 1) : line.from,
      to: isLast ? line.to : line.to + 1,
    }
    const anchor = findSeen(state, head + step, step)
    dispatch({ changes, selection: { anchor: state.changes(changes).mapPos(anchor) }, userEvent: 'delete' })
    return true
  }
export const removeLineKeys: readonly KeyBinding[] = [
  { key: 'Backspace', run: removeEmptyLine(-1) },
  { mac: 'Ctrl-h', run: removeEmptyLine(-1) },
  { key: 'Delete', run: removeEmptyLine(1) },
  { mac: 'Ctrl-d', run: removeEmptyLine(1) },
  { mac: 'Ctrl-k', run: removeEmptyLine(1) },
]

const atom = Decoration.mark({})
export const guardHiddenLines: Extension = [
  keepLines,
  leaveLines,
  Prec.high(keymap.of(removeLineKeys)),
  EditorView.atomicRanges.of(({ state }) =>
    RangeSet.of(
      listHidden(state).map(line => atom.range(...around(line, state.doc))),
      true,
    ),
  ),
]
