import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { Editor, JSONContent } from '@tiptap/core'
import { plainTextDocument } from '@/model/ai/prompt/prompt-document.ts'
import { applyComposerContent } from './composer-document.ts'

export interface PromptHistoryRecall {
  /** True when it took the key. */
  handleKeyDown: (event: KeyboardEvent) => boolean
  /** What was called back is written on. */
  edit: () => void
  /** What stands there is sent. */
  reset: () => void
}

/** Arrows at the ends of the text walk through what was sent before, and back to what was being written. */
export function usePromptHistoryRecall(options: {
  editor: () => Editor | undefined
  history: () => readonly (string | JSONContent)[]
  isDisabled: () => boolean
  /** What was sent last may still wait for its turn: true when it was opened there instead. */
  correctQueued?: () => boolean
  files?: {
    /** Those that were sent with an entry. */
    ofEntry: (index: number) => readonly AiAttachment[]
    waiting: () => AiAttachment[]
    change: (files: AiAttachment[]) => void
  }
}): PromptHistoryRecall {
  const { files } = options
  let recalled: number | null = null
  let draft: JSONContent | null = null
  let ownFiles: AiAttachment[] = []
  /** What was being written when another one was called back, and sent or changed: the next arrow finds it. */
  let left: JSONContent | null = null
  /** It lies below what was called back and changed. */
  let isBelow = false
  const entries = () => (left ? [...options.history(), left] : options.history())

  function end(): void {
    recalled = null
    draft = null
  }
  function reset(): void {
    isBelow = false
    if (recalled === options.history().length) left = null
    if (draft && JSON.stringify(draft).includes('"text"')) left = draft
    end()
  }
  function edit(): void {
    if (recalled === null) return
    const before = draft
    reset()
    isBelow = before !== null && left === before
  }
  /** Beside those that waited already: nobody has called these off. */
  function showFiles(others: readonly AiAttachment[]): void {
    const next = [...ownFiles, ...others.filter(({ id }) => !ownFiles.some(own => own.id === id))]
    if (next.length || files?.waiting().length) files?.change(next)
  }
  function show(editor: Editor, index: number): void {
    recalled = index
    showFiles(index < options.history().length ? (files?.ofEntry(index) ?? []) : [])
    const entry = entries()[index]!
    applyComposerContent(editor, typeof entry === 'string' ? plainTextDocument(entry) : entry)
  }
  return {
    edit,
    reset,
    handleKeyDown(event) {
      const editor = options.editor()
      const hasModifier = event.shiftKey || event.ctrlKey || event.metaKey || event.altKey
      if (!editor || event.isComposing || hasModifier || options.isDisabled()) return false
      const { selection, doc } = editor.state
      const history = entries()
      // The cursor stands behind what was just called back: each press is a further step, as with the other arrow.
      const isBehindLine = doc.childCount === 1 && selection.to >= doc.content.size - 1
      const isAtStart = selection.from <= 1 || (recalled !== null && isBehindLine)
      if (event.key === 'ArrowUp' && selection.empty && isAtStart && history.length) {
        if (recalled === null) {
          if (!left && options.correctQueued?.()) return (event.preventDefault(), true)
          // Mentions and pills are part of it.
          draft = editor.getJSON()
          ownFiles = files?.waiting() ?? []
          show(editor, history.length - 1)
        } else if (recalled > 0) show(editor, recalled - 1)
      } else if (
        event.key === 'ArrowDown' &&
        (recalled !== null || isBelow) &&
        selection.empty &&
        selection.to >= doc.content.size - 1
      ) {
        if (recalled === null) {
          const changed = editor.getJSON()
          applyComposerContent(editor, left!)
          left = changed
          isBelow = false
        } else if (recalled < history.length - 1) show(editor, recalled + 1)
        else {
          const before = draft
          end()
          showFiles([])
          if (before) applyComposerContent(editor, before)
        }
      } else return false
      event.preventDefault()
      return true
    },
  }
}
