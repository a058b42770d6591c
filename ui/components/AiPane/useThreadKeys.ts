import { nextTick, watch } from 'vue'
import type { AttentionItems } from './Dock/useAttentionItems.ts'
import type { AiThreadSession } from './useAiThreadSession.ts'

// A digit that was on its way when the request came was meant for the prompt.
const ANSWER_DELAY_MS = 700
// Who answers one request after the other needs only to see the next; their digits are never text.
const NEXT_ANSWER_DELAY_MS = 250
const ANSWERING_MS = 2000

export interface ThreadKeys {
  answerByNumber: (event: KeyboardEvent) => void
  leaveOrEnterPrompt: (event: KeyboardEvent) => void
}

/** Moves the keyboard between a thread, its prompt and what its agent asks. */
export function useThreadKeys(options: {
  thread: AiThreadSession
  attention: AttentionItems
  root: () => HTMLElement | null
  prompt: () => { focusComposer: () => boolean; isComposerEmpty: () => boolean } | null
  /** Whether keys that nobody else wants belong to this thread. */
  isActive: () => boolean
  surface: () => 'pane' | 'rail'
}): ThreadKeys {
  const { isActive, prompt, root, surface } = options
  const { chatStatus, session } = options.thread
  const { item, requestId } = options.attention
  let askedAt = 0
  let answeredAt = -ANSWERING_MS
  watch(requestId, () => (askedAt = performance.now()), { immediate: true })

  /** For when the button that was pressed has gone, and the keyboard with it. */
  async function goOnWriting(): Promise<void> {
    await nextTick()
    const isFree = !document.activeElement || document.activeElement === document.body
    if (isFree && isActive()) prompt()?.focusComposer()
  }
  // What is asked next takes the keyboard itself.
  watch(
    () => item.value?.kind,
    (kind, before) => before && kind !== 'question' && goOnWriting(),
  )
  watch(chatStatus, (_, before) => before === 'cancelling' && goOnWriting())
  watch(
    () => session.value?.queuedPrompts.length ?? 0,
    (now, before) => now < before && goOnWriting(),
  )

  return {
    /** From an empty prompt the numbers of the answers give them, as they do on the request itself. */
    answerByNumber(event) {
      const isAnswer = ['permission', 'plan'].includes(item.value?.kind ?? '') && /^[1-9]$/.test(event.key)
      const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey && !event.isComposing && !event.repeat
      const isInPrompt = (event.target as Element).closest('[data-shortcut-scope="aiPanePrompt"]') !== null
      if (!isAnswer || !isPlain || !isInPrompt || !prompt()?.isComposerEmpty()) return
      const now = performance.now()
      const isAnswering = now - answeredAt < ANSWERING_MS
      const isSeen = now - askedAt >= (isAnswering ? NEXT_ANSWER_DELAY_MS : ANSWER_DELAY_MS)
      const request = root()?.querySelector('[data-shortcut-scope="aiPendingInput"]')
      const { code, key: digit } = event
      const isTaken =
        isSeen &&
        !request?.dispatchEvent(new KeyboardEvent('keydown', { key: digit, code, cancelable: true }))
      if (isTaken) answeredAt = now
      else if (!isAnswering) return
      event.preventDefault()
      event.stopPropagation()
    },
    /** Escape leaves the prompt, where the keys for panes and tabs are those of the text; the next letter goes on with it. */
    leaveOrEnterPrompt(event) {
      const { altKey, ctrlKey, defaultPrevented, isComposing, key: pressed, metaKey, target } = event
      if (surface() !== 'pane' || defaultPrevented || isComposing || altKey || ctrlKey || metaKey) return
      const isInPrompt = (target as Element).matches('[data-shortcut-scope="aiPanePrompt"] [role="textbox"]')
      if (pressed === 'Escape' && isInPrompt) root()?.focus({ preventScroll: true })
      else if (pressed.length === 1 && target === root()) prompt()?.focusComposer()
    },
  }
}
