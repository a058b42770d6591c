import type { ShortcutBindings, ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement, isTabOnControl } from '@/commands/shortcuts/scope-resolution.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { state } from '@/store/app/state.ts'

export interface ComposerKeys {
  /** For the `keydown` event in the capture phase, before the editor handles the key. */
  handleCapture: (event: KeyboardEvent) => void
  /** Called by the editor before its lists of suggestions handle the key. Returns true if the key was handled. */
  handleEditorKey: (event: KeyboardEvent) => boolean
}

/** Whether the event is Enter on a phone, which breaks the line instead of sending. Phones have no other key for that. */
export function useLineBreakKey(): (event: KeyboardEvent) => boolean {
  const { isMobile } = useLayoutMode()
  return event =>
    event.key === 'Enter' &&
    !event.ctrlKey &&
    !event.metaKey &&
    !event.altKey &&
    !event.shiftKey &&
    isMobile.value &&
    window.matchMedia('(pointer: coarse)').matches &&
    state.settings.touchEnterSends !== true
}

export function useComposerKeys(actions: {
  bindings: () => ShortcutBindings
  isSuggesting: () => boolean
  isStreaming: () => boolean
  canStop: () => boolean
  recallHistory: (event: KeyboardEvent) => boolean
  submit: () => unknown
  /** Queues the prompt behind the current turn, even if the agent waits for an answer. */
  queue: () => unknown
  steer: (interrupt: boolean) => unknown
  stop: () => unknown
  acceptNextStep: () => boolean
  cycleMode: () => boolean
  cyclePermissionMode: () => void
  openFilePicker: () => boolean
  captureScreenshot: () => boolean
  attachScreenshots: () => boolean
  openModelPicker: () => void
  openSettings: () => void
  startNewThread: () => void
}): ComposerKeys {
  const match = (event: KeyboardEvent, ...ids: ShortcutCommandId[]) =>
    matchShortcutEvent(event, ids, actions.bindings(), { extraScopes: ['aiPanePrompt', 'aiPane'] })
  const breaksLine = useLineBreakKey()

  function run(event: KeyboardEvent): boolean {
    if (isTabOnControl(event)) return false
    if (!actions.isSuggesting()) {
      if (match(event, 'cycleAiMode')) return actions.cycleMode()
      // Enter may be the shortcut for steering. On a focused button it must still press the button.
      const isWriting = isEditableElement(event.target) && !breaksLine(event)
      const steering = isWriting ? match(event, 'steerNowAiGeneration', 'steerAiGeneration') : null
      if (steering) {
        // "Steer now" also interrupts a turn that waits for an answer.
        const isNow = steering === 'steerNowAiGeneration'
        if (isNow ? actions.canStop() : actions.isStreaming()) actions.steer(isNow)
        else actions.submit()
        return true
      }
    }
    switch (
      match(
        event,
        'newAiThreadInActivePane',
        'stopAiGeneration',
        'cycleAiPermissionMode',
        'openAiAttachmentPicker',
        'captureAiPromptScreenshot',
        'attachQueuedScreenshotsToAiPrompt',
        'openAiModelPicker',
        'openAiSessionSettings',
      )
    ) {
      case 'newAiThreadInActivePane':
        actions.startNewThread()
        return true
      case 'stopAiGeneration':
        if (actions.canStop()) actions.stop()
        return actions.canStop()
      case 'cycleAiPermissionMode':
        actions.cyclePermissionMode()
        return true
      case 'openAiAttachmentPicker':
        return actions.openFilePicker()
      case 'captureAiPromptScreenshot':
        return actions.captureScreenshot()
      case 'attachQueuedScreenshotsToAiPrompt':
        return actions.attachScreenshots()
      case 'openAiModelPicker':
        actions.openModelPicker()
        return true
      case 'openAiSessionSettings':
        actions.openSettings()
        return true
      default:
        return false
    }
  }
  return {
    handleCapture(event) {
      if (event.defaultPrevented || event.isComposing || !run(event)) return
      event.preventDefault()
      event.stopPropagation()
    },
    handleEditorKey(event) {
      if (event.isComposing || event.defaultPrevented) return false
      if (actions.recallHistory(event)) return true
      if (actions.isSuggesting() || breaksLine(event) || !match(event, 'sendAiPrompt')) return false
      const { acceptAiNextStep, steerAiGeneration } = actions.bindings()
      // "Accept next step" may have the same key as "send". Then the key accepts while the prompt is empty.
      const accepts = !!acceptAiNextStep && keyEventMatchesBinding(event, acceptAiNextStep)
      // If there is no shortcut for steering, this key sends the prompt at once. Otherwise it queues.
      if (!accepts || !actions.acceptNextStep()) (steerAiGeneration ? actions.queue : actions.submit)()
      event.preventDefault()
      return true
    },
  }
}
