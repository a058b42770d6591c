import { type EditorState, type Extension, type Range, StateEffect, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, lineNumbers } from '@codemirror/view'
import type { LineHighlight } from '@/model/git/conflict-hunks.ts'

export const setLineHighlights = StateEffect.define<readonly LineHighlight[]>()

/** Whether the line is a conflict marker. These are hidden, because the editor highlights the two sides. */
const isConflictMarkerHighlight = (className: string) => /cm-conflict-(marker|divider)/.test(className)
export const listHiddenLines = (highlights: readonly LineHighlight[]): ReadonlySet<number> =>
  new Set(highlights.flatMap(({ className, from }) => (isConflictMarkerHighlight(className) ? [from] : [])))
/** Shows line numbers that don't count hidden lines, as in the finished file. */
export function numberVisibleLines(highlights: readonly LineHighlight[]): Extension {
  const hiddenLines = [...listHiddenLines(highlights)]
  return lineNumbers({
    formatNumber: line => String(line - hiddenLines.filter(hiddenLine => hiddenLine < line).length),
  })
}
const hidden = Decoration.replace({ block: true })

function buildLineHighlightDecorations(
  { doc }: EditorState,
  highlights: readonly LineHighlight[],
): DecorationSet {
  const found: Range<Decoration>[] = []
  for (const { from, to = from, className } of highlights) {
    const name = className.trim()
    const first = Math.max(1, Math.trunc(from))
    const last = Math.min(Math.max(first, Math.trunc(to)), doc.lines)
    for (let number = first; name && number <= last; number++) {
      const line = doc.line(number)
      found.push(
        isConflictMarkerHighlight(name)
          ? hidden.range(line.from, line.to)
          : Decoration.line({ class: name }).range(line.from),
      )
    }
  }
  return Decoration.set(found, true)
}

export const lineHighlightField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(now, transaction) {
    const effect = transaction.effects.find(one => one.is(setLineHighlights))
    return effect
      ? buildLineHighlightDecorations(transaction.state, effect.value as readonly LineHighlight[])
      : now.map(transaction.changes)
  },
  provide: field => EditorView.decorations.from(field),
})

export interface HiddenLine {
  from: number
  to: number
}
export function listHidden(state: EditorState): HiddenLine[] {
  const found: HiddenLine[] = []
  state.field(lineHighlightField, false)?.between(0, state.doc.length, (from, to, value) => {
    if (value === hidden) found.push({ from, to })
  })
  return found
}
