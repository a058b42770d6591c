import { StateEffect, StateField, type Text } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, hoverTooltip } from '@codemirror/view'
import { listExpressions } from '@/model/automations/expressions.ts'
import { judgeExpression } from '@/store/automations/judge-expression.ts'

interface WrongExpression {
  from: number
  to: number
  message: string
}
const setWrong = StateEffect.define<readonly WrongExpression[]>()
const wrongExpressions = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(marks, { changes, effects }) {
    const told = effects.find(effect => effect.is(setWrong))
    if (!told) return marks.map(changes)
    return Decoration.set(
      (told.value as readonly WrongExpression[]).map(({ from, message, to }) =>
        Decoration.mark({
          class: 'cm-wrong-expression',
          attributes: { 'data-expression-error': message },
          message,
        }).range(from, to),
      ),
      true,
    )
  },
  provide: field => EditorView.decorations.from(field),
})
const whyWrong = hoverTooltip((view, at, side) => {
  let found: (WrongExpression & { from: number }) | null = null
  view.state.field(wrongExpressions).between(at, at, (from, to, { spec }) => {
    if ((at === from && side < 0) || (at === to && side > 0)) return
    found = { from, to, message: (spec as { message: string }).message }
  })
  if (!found) return null
  const { from, message, to } = found as WrongExpression
  return {
    pos: from,
    end: to,
    above: true,
    create() {
      const dom = document.createElement('div')
      dom.role = 'tooltip'
      dom.className = 'px-2 py-1 text-xs'
      dom.textContent = message
      return { dom }
    },
  }
})
export const expressionMarks = [wrongExpressions, whyWrong]

export async function markWrongExpressions(view: EditorView, isExpression: boolean): Promise<void> {
  const doc: Text = view.state.doc
  const expressions = listExpressions(doc.toString(), isExpression)
  const messages = await Promise.all(expressions.map(({ source }) => judgeExpression(source)))
  // If the text has changed meanwhile, this result is outdated. The new text is checked separately.
  if (!view.dom.isConnected || !view.state.doc.eq(doc)) return
  const wrong = expressions.flatMap(({ from, to }, at) =>
    messages[at] === null ? [] : [{ from, to, message: messages[at]! }],
  )
  view.dispatch({ effects: setWrong.of(wrong) })
}
