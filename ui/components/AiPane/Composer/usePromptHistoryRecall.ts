import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { Editor, JSONContent } from '@tiptap/core'
import { tryOnScopeDispose } from '@vueuse/core'
import type { SentPrompt } from '@/store/ai/prompts/sent-prompts.ts'
import { applyComposerContent } from './composer-document.ts'

export interface PromptHistoryRecall {
  handleKeyDown: (event: KeyboardEvent) => boolean
  edit: () => void
  /** Call this when the prompt is sent. The next ArrowUp begins at the latest prompt again. */
  reset: () => void
}
type Prompt = Omit<SentPrompt, 'document'> & { document: JSONContent }

const hasWords = ({ document }: Prompt) => JSON.stringify(document).includes('"text"')

/** ArrowUp and ArrowDown at the ends of the text go through the sent prompts, and back to the draft. */
export function usePromptHistoryRecall(options: {
  editor: () => Editor | undefined
  countEntries: () => number
  entryAt: (index: number) => Prompt
  isDisabled: () => boolean
  /** Opens the editor of a recalled prompt that is still in the queue. A copy of it would be sent in addition. */
  correctQueued?: (queueId: string) => boolean
  files?: {
    waiting: () => AiAttachment[]
    change: (files: AiAttachment[]) => void
  }
}): PromptHistoryRecall {
  const { countEntries, files } = options
  let recalled: number | null = null
  let draft: Prompt | null = null
  /**
   * The draft that was replaced by a recalled prompt, if that was then sent or edited. The next ArrowUp finds this draft first.
   */
  let left: Prompt | null = null
  /** Whether a recalled prompt is being edited while `left` is the draft that it replaced. ArrowDown returns to that draft. */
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
    // Keep the whole document, as its text has no mentions and pills.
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
    // Files that were attached to the draft's text are hidden with it. Files without a text stay attached to the recalled prompt.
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
  // If the thread is left while an earlier prompt is shown, attach the draft's files again.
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
      // In an empty editor everything may be selected, for example after sending a prompt that Ctrl+Z had restored. That counts
      // as a caret.
      const isCaret = selection.empty || editor.isEmpty
      const count = countEntries() + (left ? 1 : 0)
      // After a recall the caret is at the text's end. There, too, ArrowUp recalls the next older prompt.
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
