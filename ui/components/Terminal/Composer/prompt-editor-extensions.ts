import { type Extension, type Range, StateEffect, StateField } from '@codemirror/state'
import {
  Decoration,
  type DecorationSet,
  EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from '@codemirror/view'
import { tokenizeShellLine } from '@/model/terminals/composer/shell-tokens.ts'

export const setGhost = StateEffect.define<string>()

class GhostText extends WidgetType {
  constructor(private readonly text: string) {
    super()
  }
  override eq(other: GhostText): boolean {
    return other.text === this.text
  }
  toDOM(): HTMLElement {
    const ghost = document.createElement('span')
    ghost.className = 'cm-ghost'
    ghost.ariaHidden = 'true'
    ghost.textContent = this.text
    return ghost
  }
}
/** Suggested text behind the cursor, which isn't part of the line. */
export const ghostText: Extension = StateField.define<string>({
  create: () => '',
  update: (now, { effects }) => effects.findLast(one => one.is(setGhost))?.value ?? now,
  provide: field =>
    EditorView.decorations.compute([field, 'selection'], state => {
      const [text, { empty, head }] = [state.field(field), state.selection.main]
      if (!text || !empty) return Decoration.none
      return Decoration.set(Decoration.widget({ widget: new GhostText(text), side: 1 }).range(head))
    }),
})

/** Longer lines aren't coloured, because this would slow down typing after a long paste. */
const MAX_COLORED = 10_000

function colorLine(view: EditorView): DecorationSet {
  const marks: Range<Decoration>[] = tokenizeShellLine(view.state.sliceDoc(0, MAX_COLORED)).map(
    ({ from, to, kind }) => Decoration.mark({ class: `cm-shell-${kind}` }).range(from, to),
  )
  return Decoration.set(marks)
}
export const shellColors: Extension = ViewPlugin.define(
  view => {
    const colors = {
      marks: colorLine(view),
      update({ docChanged }: ViewUpdate) {
        if (docChanged) colors.marks = colorLine(view)
      },
    }
    return colors
  },
  { decorations: colors => colors.marks },
)

export const promptEditorTheme = EditorView.theme({
  '&': { color: 'var(--ui-text)', fontSize: 'var(--prompt-font-size, 13px)', maxHeight: '12rem' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': {
    fontFamily: 'var(--font-mono)',
    fontFeatureSettings: "'calt' 0",
    lineHeight: 'var(--prompt-line-height, 20px)',
    overflowY: 'auto',
  },
  '.cm-content': { padding: '0', caretColor: 'var(--ui-text-highlighted)' },
  '.cm-line': { padding: '0' },
  '.cm-placeholder, .cm-ghost': { color: 'var(--ui-text-dimmed)' },
  '.cm-ghost': { userSelect: 'none', pointerEvents: 'none', whiteSpace: 'pre-wrap' },
  '.cm-content ::selection, .cm-line::selection': {
    backgroundColor: 'color-mix(in oklab, var(--ui-primary) 30%, var(--ui-bg))',
  },
  '.cm-shell-command': { color: 'var(--ui-text-highlighted)' },
  '.cm-shell-flag': { color: 'var(--ui-info)' },
  '.cm-shell-string': { color: 'var(--ui-success)' },
  '.cm-shell-variable, .cm-shell-keyword': { color: 'var(--ui-secondary)' },
  '.cm-shell-operator': { color: 'var(--ui-text-muted)' },
  '.cm-shell-comment': { color: 'var(--ui-text-dimmed)', fontStyle: 'italic' },
})
