import { isValidVariablePath, templateSpans } from '@shared/automation-templates.ts'
import { StateEffect, StateField, type Text } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, hoverTooltip } from '@codemirror/view'
import { invokeBackend } from '@/platform/backend-bridge.ts'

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

/** What the backend has to judge: names and their parts are always right. */
function listExpressions(text: string, isExpression: boolean) {
  if (!isExpression || text.includes('{{'))
    return templateSpans(text).filter(({ source }) => source && !isValidVariablePath(source))
  const source = text.trim()
  return source ? [{ source, from: 0, to: text.length }] : []
}

const MOST_ANSWERS = 200
/** Asks for each expression once; a backend that can't be asked finds nothing wrong. */
export function createExpressionValidator(): (view: EditorView, isExpression: boolean) => Promise<void> {
  const answers = new Map<string, Promise<string | null>>()
  function judge(source: string): Promise<string | null> {
    const known = answers.get(source)
    if (known) return known
    const answer = invokeBackend('automation_validate_expression', { source }).then(
      ({ error, ok }) => (ok ? null : error || 'Invalid expression'),
      () => {
        answers.delete(source)
        return null
      },
    )
    answers.set(source, answer)
    if (answers.size > MOST_ANSWERS) answers.delete(answers.keys().next().value!)
    return answer
  }
  return async (view, isExpression) => {
    const doc: Text = view.state.doc
    const expressions = listExpressions(doc.toString(), isExpression)
    const messages = await Promise.all(expressions.map(({ source }) => judge(source)))
    // A newer text is judged by itself.
    if (!view.dom.isConnected || !view.state.doc.eq(doc)) return
    const wrong = expressions.flatMap(({ from, to }, at) =>
      messages[at] === null ? [] : [{ from, to, message: messages[at]! }],
    )
    view.dispatch({ effects: setWrong.of(wrong) })
  }
}
