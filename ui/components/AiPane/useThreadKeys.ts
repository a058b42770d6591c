import { nextTick, watch } from 'vue'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { isKeyboardFree } from '@/components/Common/Keyboard/keep-keyboard.ts'
import { canHoldFocus } from '@/platform/editor-focus.ts'
import { CONTROLS } from '@/components/Common/Keyboard/menu-focus.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import type { AttentionItems } from './Dock/useAttentionItems.ts'
import type { AiThreadSession } from './useAiThreadSession.ts'

const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const PROMPT = '[data-shortcut-scope="aiPanePrompt"] [role="textbox"]'
const BUTTONS = 'button, [role="button"]'
const NUMBER = '[role="spinbutton"], [type="number"]'
const READ = '[data-ai-transcript], .ai-thread-asks, [data-thread-side]'
const isOnRequest = ({ target }: Event) => (target as Element).closest(REQUEST) !== null

export interface ThreadKeys {
  leaveOrEnterPrompt: (event: KeyboardEvent) => void
}

/** On a request digits answer and the space bar presses buttons; all else that is typed there is meant for the prompt. */
function isTextForPrompt(event: KeyboardEvent): boolean {
  const target = event.target as HTMLElement
  // Who goes on with a message there hasn't noticed that the next question wants a number.
  if (isOnRequest(event) && target.matches(NUMBER)) return !/[\d.,+-]/.test(event.key)
  if (!isOnRequest(event) || isEditableElement(target)) return false
  const isForAnswers = target.matches(`${REQUEST}, ${BUTTONS}`)
  if (event.key === ' ' && (isForAnswers || target.matches(BUTTONS))) return false
  return !isForAnswers || !/\d/.test(event.key)
}

/** Its answer is on its way, and what is typed is meant for what comes then. */
const isAnswered = ({ target }: Event) =>
  (target as Element).closest(REQUEST)?.querySelector('[data-dock-answer]:disabled') != null

/** Moves the keyboard between a thread, its prompt and what its agent asks. */
export function useThreadKeys(options: {
  thread: AiThreadSession
  attention: AttentionItems
  root: () => HTMLElement | null
  focusPrompt: () => unknown
  /** Also from what covers it. */
  enterPrompt: () => unknown
  isPromptEmpty: () => boolean
  /** Whether keys that nobody else wants belong to this thread. */
  isActive: () => boolean
  surface: () => 'pane' | 'rail'
  tellNoSearch: () => void
}): ThreadKeys {
  const { enterPrompt, focusPrompt, isActive, isPromptEmpty, root, surface, tellNoSearch } = options
  const { chatStatus, session } = options.thread
  const { item } = options.attention

  const { hasTouchInput } = useLayoutMode()
  const transcript = () => root()?.querySelector<HTMLElement>('[data-ai-transcript]')

  /** For when the button that was pressed has gone, and the keyboard with it. One on the screen comes when it is wanted. */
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

  /** There Escape leads out, and what is written stays in hand. */
  const isFullscreen = () => root()?.closest('[data-pane-fullscreen="true"]') != null

  /** Also a diff or button there has no use for letters, nor has what waits to be sent. */
  function isInAnswers(event: KeyboardEvent): boolean {
    const place = event.target as HTMLElement
    if (!place.closest(READ) || isEditableElement(place) || isOnRequest(event)) return false
    return event.key !== ' ' || !place.closest(BUTTONS)
  }

  /** Tab goes on from what is in sight: before that lies the whole conversation. */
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
     * Escape leaves the prompt, where the keys for panes and tabs are those of the text, for the answers, which the
     * arrows then scroll; the next letter goes on with the prompt.
     * From an empty prompt Escape leads to what the agent asks, where digits answer, and from there back.
     */
    leaveOrEnterPrompt(event) {
      const { altKey, ctrlKey, defaultPrevented, isComposing, key: pressed, metaKey, target } = event
      if (defaultPrevented || isComposing) return
      if (keyEventMatchesBinding(event, 'Mod+F')) return tellNoSearch()
      const isPaste = keyEventMatchesBinding(event, 'Mod+V')
      if ((altKey || ctrlKey || metaKey) && !isPaste) return
      if (pressed === 'Tab' && !event.shiftKey && target === transcript()) return enterSight(event)
      if (pressed.length === 1 && isAnswered(event) && !isEditableElement(target)) return void focusPrompt()
      const isInPane = surface() === 'pane'
      const isOnAnswers = isInPane && (target === root() || isInAnswers(event))
      // No text begins with a space, which scrolls on.
      const isText = pressed.length === 1 && (pressed !== ' ' || !isPromptEmpty())
      if (isText && (isOnAnswers || isTextForPrompt(event))) enterPrompt()
      else if (pressed !== 'Escape') return
      else if (isOnRequest(event)) {
        event.preventDefault()
        focusPrompt()
      } else if (isInPane && !isFullscreen() && (target as Element).matches(PROMPT)) {
        const request = isPromptEmpty() && root()?.querySelector<HTMLElement>(REQUEST)
        const next = request || (transcript() ?? root())
        next?.focus({ preventScroll: true })
      }
    },
  }
}
