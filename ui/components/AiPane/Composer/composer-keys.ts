import type { ShortcutBindings, ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement, isTabOnControl } from '@/commands/shortcuts/scope-resolution.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { state } from '@/store/app/state.ts'

export interface ComposerKeys {
  /** Called before the editor handles the key. */
  handleCapture: (event: KeyboardEvent) => void
  /** Called by the editor before its suggestion lists. Returns true if the key was handled. */
  handleEditorKey: (event: KeyboardEvent) => boolean
}

/** On phones Enter breaks the line, as no other key does. */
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
  /** Sends after the current turn, even if that waits for an answer. */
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
      // On a button, Enter presses it.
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
      // The pane's command "accept next step" has the same key. It applies while the prompt is empty.
      const accepts = !!acceptAiNextStep && keyEventMatchesBinding(event, acceptAiNextStep)
      // Without a key for steering, this is the only key that sends.
      if (!accepts || !actions.acceptNextStep()) (steerAiGeneration ? actions.queue : actions.submit)()
      event.preventDefault()
      return true
    },
  }
}
