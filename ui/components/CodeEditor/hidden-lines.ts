import { EditorState, type Extension, Prec, RangeSet, type Text } from '@codemirror/state'
import { Decoration, EditorView, keymap, type KeyBinding } from '@codemirror/view'
import { listHidden, type HiddenLine } from './line-highlights.ts'

/** With the breaks around it: without them the line would run into its neighbours. */
const around = ({ from, to }: HiddenLine, { length }: Text) =>
  [Math.max(0, from - 1), Math.min(to + 1, length)] as const

const findHidden = (state: EditorState, at: number) =>
  listHidden(state).find(({ from, to }) => at >= from && at <= to)

/** An edit goes around them. */
const keepLines = EditorState.changeFilter.of(({ changes, newDoc, startState }) => {
  const { doc } = startState
  const lines = listHidden(startState)
  const isWhole = ({ from, to }: HiddenLine) => {
    const line = newDoc.lineAt(changes.mapPos(from, 1))
    return line.from === changes.mapPos(from, 1) && line.text === doc.sliceString(from, to)
  }
  if (lines.every(isWhole)) return true
  const ranges: number[] = []
  for (const line of lines) {
    const [from, to] = around(line, doc)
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
  const isUpward =
    line.from > 0 && (head < transaction.startState.selection.main.head || line.to === doc.length)
  return [transaction, { selection: { anchor: around(line, doc)[isUpward ? 0 : 1] }, sequential: true }]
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
    let next = head + step
    for (let found = findHidden(state, next); found; found = findHidden(state, next))
      next = step < 0 ? found.from - 1 : found.to + 1
    const anchor = Math.max(0, Math.min(next, doc.length))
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
