import type { EditorView } from '@codemirror/view'
import { lastCommandWords } from '@shared/terminals/composer/shell-line.ts'

/** Inserts the last word of the previous command. Each repetition replaces it by that of an older command. */
export function createLastWords(commands: () => readonly string[]): (view: EditorView) => void {
  let written: { doc: EditorView['state']['doc']; from: number; back: number } | null = null
  return view => {
    const { doc, selection } = view.state
    const again = written?.doc === doc ? written : null
    const back = (again?.back ?? 0) + 1
    const word = lastCommandWords(commands().at(-back) ?? '').at(-1)?.text
    if (!word) return
    const from = again?.from ?? selection.main.from
    const changes = { from, to: selection.main.to, insert: word }
    view.dispatch({ changes, selection: { anchor: from + word.length }, userEvent: 'input.complete' })
    written = { doc: view.state.doc, from, back }
  }
}
