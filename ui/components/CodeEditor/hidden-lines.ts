import { EditorState, type Extension, Prec, RangeSet, type Text } from '@codemirror/state'
import { Decoration, EditorView, keymap, type KeyBinding } from '@codemirror/view'
import { listHidden, type HiddenLine } from './line-highlights.ts'

/** With the breaks around it: without them the line would run into its neighbours. */
const around = ({ from, to }: HiddenLine, { length }: Text) =>
  [Math.max(0, from - 1), Math.min(to + 1, length)] as const

const findHidden = (state: EditorState, at: number) =>
  listHidden(state).find(({ from, to }) => at >= from && at <= to)
/** The next place that is seen, on the way there or else back. */
function findSeen(state: EditorState, start: number, step: 1 | -1): number {
  let at = start
  for (let found = findHidden(state, at); found; found = findHidden(state, at)) {
    at = step < 0 ? found.from - 1 : found.to + 1
    if (at < 0 || at > state.doc.length) return step < 0 ? findSeen(state, 0, 1) : state.doc.length
  }
  return at
}

/** An edit goes around them. */
const keepLines = EditorState.changeFilter.of(({ changes, newDoc, startState }) => {
  const { doc } = startState
  const lines = listHidden(startState)
  const isWhole = ({ from, to }: HiddenLine) => {
    const line = newDoc.lineAt(changes.mapPos(from, 1))
    return line.from === changes.mapPos(from, 1) && line.text === doc.sliceString(from, to)
  }
  if (lines.every(isWhole)) return true
  /** A line that is taken out whole takes its own break along, as the one before it still keeps them apart. */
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
/** Nobody writes where nothing is seen. */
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

/** Takes out an empty line that has nothing but a hidden one beside it to be joined with. */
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
  { key: 'Delete', run: removeEmptyLine(1) },
]

const atom = Decoration.mark({})
/** What is hidden stays whole, however one writes around it. */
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
