import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { Editor, JSONContent } from '@tiptap/core'
import { tryOnScopeDispose } from '@vueuse/core'
import type { SentPrompt } from '@/store/ai/prompts/sent-prompts.ts'
import { applyComposerContent } from './composer-document.ts'

export interface PromptHistoryRecall {
  /** True when it took the key. */
  handleKeyDown: (event: KeyboardEvent) => boolean
  /** What was called back is written on. */
  edit: () => void
  /** What stands there is sent. */
  reset: () => void
}
type Prompt = Omit<SentPrompt, 'document'> & { document: JSONContent }

const hasWords = ({ document }: Prompt) => JSON.stringify(document).includes('"text"')

/** Arrows at the ends of the text walk through what was sent before, and back to what was being written. */
export function usePromptHistoryRecall(options: {
  editor: () => Editor | undefined
  countEntries: () => number
  entryAt: (index: number) => Prompt
  isDisabled: () => boolean
  /** What still waits for its turn is opened there instead: a copy would be done as well. */
  correctQueued?: (queueId: string) => boolean
  /** Those that wait for a prompt. */
  files?: {
    waiting: () => AiAttachment[]
    change: (files: AiAttachment[]) => void
  }
}): PromptHistoryRecall {
  const { countEntries, files } = options
  let recalled: number | null = null
  let draft: Prompt | null = null
  /** What was being written when another one was called back, and sent or changed: the next arrow finds it. */
  let left: Prompt | null = null
  /** It lies below what was called back and changed. */
  let isBelow = false

  function end(): void {
    recalled = null
    draft = null
  }
  function reset(): void {
    isBelow = false
    if (recalled === countEntries()) left = null
    if (draft && hasWords(draft)) left = draft
    end()
  }
  function edit(): void {
    if (recalled === null) return
    const before = draft
    reset()
    isBelow = before !== null && left === before
  }
  const read = (editor: Editor): Prompt => ({
    // Mentions and pills are part of it.
    document: editor.getJSON(),
    attachments: files?.waiting() ?? [],
  })
  function put(
    editor: Editor,
    { attachments, document }: Prompt,
    beside: readonly AiAttachment[] = [],
  ): void {
    const next = [...beside, ...attachments.filter(({ id }) => !beside.some(other => other.id === id))]
    if (next.length || files?.waiting().length) files?.change(next)
    applyComposerContent(editor, document)
  }
  function show(editor: Editor, index: number): void {
    recalled = index
    const entry = index < countEntries() ? options.entryAt(index) : left!
    // Files go with the words that were written to them; those without any wait for some.
    put(editor, entry, hasWords(draft!) ? [] : draft!.attachments)
  }
  function goUp(editor: Editor): void {
    const index = recalled ?? countEntries() + (left ? 1 : 0)
    if (!index) return
    const queueId = index > countEntries() ? undefined : options.entryAt(index - 1).queueId
    if (queueId && options.correctQueued?.(queueId)) {
      if (draft) put(editor, draft)
      return end()
    }
    draft ??= read(editor)
    show(editor, index - 1)
  }
  // Who leaves the thread finds there what they were writing, with its own files alone.
  tryOnScopeDispose(() => draft && files?.change([...draft.attachments]))
  return {
    edit,
    reset,
    handleKeyDown(event) {
      const editor = options.editor()
      const isArrow = event.key === 'ArrowUp' || event.key === 'ArrowDown'
      const hasModifier = event.shiftKey || event.ctrlKey || event.metaKey || event.altKey
      if (!isArrow || !editor || event.isComposing || hasModifier || options.isDisabled()) return false
      const { selection, doc } = editor.state
      // All may be marked where nothing stands, as after a message that came back by Ctrl+Z and was sent.
      const isCaret = selection.empty || editor.isEmpty
      const count = countEntries() + (left ? 1 : 0)
      // The cursor stands behind what was just called back: each press is a further step, as with the other arrow.
      const isBehindLine = doc.childCount === 1 && selection.to >= doc.content.size - 1
      const isAtStart = selection.from <= 1 || (recalled !== null && isBehindLine)
      if (event.key === 'ArrowUp' && isCaret && isAtStart && count) goUp(editor)
      else if (
        event.key === 'ArrowDown' &&
        (recalled !== null || isBelow) &&
        selection.empty &&
        selection.to >= doc.content.size - 1
      ) {
        if (recalled === null) {
          const changed = read(editor)
          put(editor, left!)
          left = changed
          isBelow = false
        } else if (recalled < count - 1) show(editor, recalled + 1)
        else {
          const before = draft
          end()
          if (before) put(editor, before)
        }
      } else return false
      event.preventDefault()
      return true
    },
  }
}
