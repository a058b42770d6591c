import { nextTick, watch } from 'vue'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { goBack, isOnRequest } from '@/commands/shortcuts/way-to-request.ts'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { getNumberOfKey, typesCharacter } from '@/settings/shortcuts/event-key.ts'
import { isKeyboardFree } from '@/components/Common/Keyboard/keyboard-return.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { CONTROLS } from '@/components/Common/Keyboard/keyboard-return.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { AttentionItems } from './Dock/useAttentionItems.ts'
import type { AiThreadSession } from './useAiThreadSession.ts'

const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const PROMPT = '[data-shortcut-scope="aiPanePrompt"] [role="textbox"]'
const BUTTONS = 'button, [role="button"]'
const READ = '[data-ai-transcript], .ai-thread-asks, [data-thread-side]'

export interface ThreadKeys {
  leaveOrEnterPrompt: (event: KeyboardEvent) => void
}

/** Handles the keys that move the focus between the transcript, the prompt and an agent's request. */
export function useThreadKeys(options: {
  thread: AiThreadSession
  attention: AttentionItems
  root: () => HTMLElement | null
  focusPrompt: () => unknown
  /** Like `focusPrompt`, but closes a side panel that covers the prompt. */
  enterPrompt: () => unknown
  isPromptEmpty: () => boolean
  isActive: () => boolean
  surface: () => 'pane' | 'rail'
  tellNoSearch: () => void
}): ThreadKeys {
  const { enterPrompt, focusPrompt, isActive, isPromptEmpty, root, surface, tellNoSearch } = options
  const { chatStatus, session } = options.thread
  const { item } = options.attention

  const store = useVelmora()
  const { hasTouchInput } = useLayoutMode()
  const transcript = () => root()?.querySelector<HTMLElement>('[data-ai-transcript]')

  /**
   * Focuses the prompt if the pressed button has disappeared and the focus with it. Not on touch screens, where this would open
   * the keyboard.
   */
  async function goOnWriting(): Promise<void> {
    if (hasTouchInput.value) return
    await nextTick()
    if (isKeyboardFree() && isActive()) focusPrompt()
  }
  watch(
    () => item.value?.kind,
    (_, before) => before && goOnWriting(),
  )
  watch(chatStatus, (_, before) => before === 'cancelling' && goOnWriting())
  watch(
    () => {
      const queue = session.value?.queuedPrompts ?? []
      return [queue.length, queue.filter(({ dispatchError }) => dispatchError).length] as const
    },
    ([length, held], before) => (length < before[0] || held < before[1]) && goOnWriting(),
  )

  const isFullscreen = () => root()?.closest('[data-pane-fullscreen="true"]') != null

  /** Whether text belongs into the prompt, although it was typed on a request or in the transcript. */
  function isForPrompt(event: KeyboardEvent, place: Element): boolean {
    const { key } = event
    if (isEditableElement(place)) return false
    // Digits choose an answer of the request, and the space bar presses buttons and scrolls, so these keys don't go to the
    // prompt.
    if (key === ' ' && (isPromptEmpty() || place.closest(BUTTONS))) return false
    if (isOnRequest(place)) return getNumberOfKey(event) === null
    return place === root() || place.closest(READ) !== null
  }

  /**
   * Moves the focus from the transcript to its first visible control. By default, Tab would go to the first one in the document,
   * which may be thousands of lines above.
   */
  function enterSight(event: KeyboardEvent): void {
    const answers = transcript()
    const top = answers?.getBoundingClientRect().top ?? 0
    const controls = [...(answers?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])]
    const first = controls.find(
      control => canHoldFocus(control) && control.getBoundingClientRect().top >= top,
    )
    if (!first) return
    event.preventDefault()
    first.focus({ preventScroll: true })
  }

  return {
    /**
     * Escape moves the focus from the prompt to the transcript, where the arrow keys scroll. From an empty prompt it moves to a
     * pending request, and from there back. Typing text returns to the prompt.
     */
    leaveOrEnterPrompt(event) {
      const { altKey, ctrlKey, defaultPrevented, isComposing, key: pressed, metaKey } = event
      const target = event.target as Element
      if (defaultPrevented || isComposing) return
      if (keyEventMatchesBinding(event, 'Mod+F')) return tellNoSearch()
      const isText = typesCharacter(event) || keyEventMatchesBinding(event, 'Mod+V')
      if ((altKey || ctrlKey || metaKey) && !isText) return
      if (pressed === 'Tab' && !event.shiftKey && target === transcript()) return enterSight(event)
      if (isText && isForPrompt(event, target)) enterPrompt()
      else if (pressed !== 'Escape') return
      else if (isOnRequest(target)) {
        event.preventDefault()
        if (!goBack(store)) focusPrompt()
      } else if (surface() === 'pane' && !isFullscreen() && target.matches(PROMPT)) {
        const request = isPromptEmpty() && root()?.querySelector<HTMLElement>(REQUEST)
        const next = request || (transcript() ?? root())
        next?.focus({ preventScroll: true })
      }
    },
  }
}
