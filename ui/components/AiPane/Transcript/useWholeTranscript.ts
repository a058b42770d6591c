import type { Ref } from 'vue'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { readWholeMessage } from '@/store/ai/prompts/sent-prompts.ts'

/**
 * Selects and copies a whole thread. The page may contain only its latest turns, so the text comes from the messages.
 */
export function useWholeTranscript(
  content: Readonly<Ref<HTMLElement | null>>,
  messages: () => readonly UiMessage[],
): {
  /** Returns the text of the thread, or null if only a part of it is selected. */
  readWhole: (range: Range) => string | null
  selectAll: (event: KeyboardEvent) => void
  copy: (event: ClipboardEvent) => void
} {
  function readWhole({ endContainer, startContainer }: Range): string | null {
    if (startContainer !== content.value || endContainer !== content.value) return null
    return messages()
      .flatMap(({ metadata }) => readWholeMessage(metadata) || [])
      .join('\n\n')
  }
  return {
    readWhole,
    selectAll(event) {
      if (!content.value || isEditableElement(event.target)) return
      event.preventDefault()
      getSelection()?.selectAllChildren(content.value)
    },
    copy(event) {
      const selection = getSelection()
      const text = selection?.rangeCount ? readWhole(selection.getRangeAt(0)) : null
      if (text === null) return
      event.preventDefault()
      event.clipboardData?.setData('text/plain', text)
    },
  }
}
