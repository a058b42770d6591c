import { type EditorState, type Range, StateEffect, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, Direction, EditorView } from '@codemirror/view'
import { highlightCodeCached } from '@/model/app/code/code-highlighter.ts'
import { languageForPath } from '@/model/app/code/code-languages.ts'

export const setCodeColors = StateEffect.define<DecorationSet>()
export const codeColorField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update: (now, transaction) =>
    transaction.effects.find(one => one.is(setCodeColors))?.value ?? now.map(transaction.changes),
  // The colours' style sets each part of a Hebrew or Arabic line apart, and the cursor has to move in the same order.
  provide: field => [EditorView.decorations.from(field), EditorView.bidiIsolatedRanges.from(field)],
})

const lengthOf = (markup: string) => markup.replaceAll(/&\w+;/g, ' ').length

/** Highlights code in the same way as diffs do. Hidden lines are ignored. Returns null for unknown file types. */
export async function colorCode(
  { doc }: EditorState,
  path: string,
  hiddenLines: ReadonlySet<number>,
): Promise<DecorationSet | null> {
  const language = languageForPath(path)
  if (!language) return null
  const numbers = Array.from({ length: doc.lines }, (_, i) => i + 1).filter(line => !hiddenLines.has(line))
  const text = numbers.map(line => doc.line(line).text).join('\n')
  const markup = await highlightCodeCached(text, language).catch(() => null)
  if (!markup) return null
  const marks: Range<Decoration>[] = []
  markup.forEach((line, i) => {
    let at = doc.line(numbers[i]!).from
    for (const [, name, colored, plain] of line.matchAll(/<span class="([^"]+)">([^<]*)<\/span>|([^<]+)/g)) {
      const end = at + lengthOf(colored ?? plain ?? '')
      if (name && end > at)
        marks.push(Decoration.mark({ class: name, bidiIsolate: Direction.LTR }).range(at, end))
      at = end
    }
  })
  return Decoration.set(marks)
}
