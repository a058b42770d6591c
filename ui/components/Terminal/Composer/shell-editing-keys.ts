import {
  cursorCharLeft,
  cursorGroupBackward,
  cursorGroupForward,
  cursorLineEnd,
  cursorLineStart,
  deleteCharBackward,
  deleteCharForward,
  deleteGroupBackward,
  deleteGroupForward,
  deleteToLineEnd,
  transposeChars,
  undo,
} from '@codemirror/commands'
import type { Command, EditorView, KeyBinding } from '@codemirror/view'

/** Editor commands that delete text and keep it, so that Ctrl+Y can insert it again. */
function createCuts() {
  let cut = ''
  const take = (view: EditorView, from: number, to: number) => {
    if (from === to) return true
    cut = view.state.sliceDoc(from, to)
    view.dispatch({ changes: { from, to }, userEvent: 'delete.cut', scrollIntoView: true })
    return true
  }
  const cutBy =
    (command: Command): Command =>
    view => {
      const before = view.state.doc
      command(view)
      const removed = before.length - view.state.doc.length
      const from = view.state.selection.main.head
      if (removed > 0) cut = before.sliceString(from, from + removed)
      return true
    }
  return {
    cutBy,
    toStart: (view: EditorView) => {
      const { head } = view.state.selection.main
      return take(view, view.state.doc.lineAt(head).from, head)
    },
    /** Deletes back to the previous space. Punctuation counts as part of the word. */
    wordBefore: (view: EditorView) => {
      const { head } = view.state.selection.main
      const word = /\S*\s*$/.exec(view.state.sliceDoc(0, head))![0]
      return take(view, head - word.length, head)
    },
    putBack: (view: EditorView) => {
      view.dispatch(view.state.replaceSelection(cut), { userEvent: 'input.paste', scrollIntoView: true })
      return true
    },
  }
}

interface ShellKeyActions {
  /** Sends the end of input to the shell, which usually ends it. */
  endInput: () => void
  clear: () => void
  /** Inserts the last word of the previous command; when repeated, that of an older command. */
  lastWord: (view: EditorView) => void
}

/** Key bindings of shells, which the editor lacks on some systems. */
export function shellEditingKeys({ endInput, clear, lastWord }: ShellKeyActions): KeyBinding[] {
  const cuts = createCuts()
  const keys: Record<string, Command> = {
    'Ctrl-a': cursorLineStart,
    'Ctrl-b': cursorCharLeft,
    'Ctrl-e': cursorLineEnd,
    'Ctrl-h': deleteCharBackward,
    'Ctrl-k': cuts.cutBy(deleteToLineEnd),
    'Ctrl-t': transposeChars,
    'Ctrl-u': cuts.toStart,
    'Ctrl-w': cuts.wordBefore,
    'Ctrl-y': cuts.putBack,
    'Ctrl-/': undo,
    'Ctrl-_': undo,
    'Alt-b': cursorGroupBackward,
    'Alt-f': cursorGroupForward,
    'Alt-d': cuts.cutBy(deleteGroupForward),
    'Alt-Backspace': cuts.cutBy(deleteGroupBackward),
    'Ctrl-d'(view) {
      if (view.state.doc.length) deleteCharForward(view)
      else endInput()
      return true
    },
    'Ctrl-l'() {
      clear()
      return true
    },
    'Alt-.'(view) {
      lastWord(view)
      return true
    },
  }
  return Object.entries(keys).map(([key, run]) => ({ key, run, preventDefault: true }))
}
