import type { ShortcutBindings, ShortcutCommandId } from '@/settings/shortcuts/shortcut-commands.ts'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { isEditableElement, isTabOnControl } from '@/commands/shortcuts/scope-resolution.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { state } from '@/store/app/state.ts'

export interface ComposerKeys {
  /** Before the editor sees the key. */
  handleCapture: (event: KeyboardEvent) => void
  /** Within the editor, before its lists of suggestions. True when the key is done with. */
  handleEditorKey: (event: KeyboardEvent) => boolean
}

/** On a phone, where no other key does, Enter begins a new line. */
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

/** What the keys of a composer do, by the person's own bindings. */
export function useComposerKeys(actions: {
  bindings: () => ShortcutBindings
  isSuggesting: () => boolean
  isStreaming: () => boolean
  canStop: () => boolean
  recallHistory: (event: KeyboardEvent) => boolean
  /** Asked before a key sends: what stands there may not be meant for the agent. */
  holdsBack?: (event: KeyboardEvent, waits?: boolean) => boolean
  submit: () => unknown
  /** For after the turn, also while that waits for an answer. */
  queue: () => unknown
  steer: (interrupt: boolean) => unknown
  stop: () => unknown
  acceptNextStep: () => boolean
  cycleMode: () => boolean
  cyclePermissionMode: () => void
  openFilePicker: () => boolean
  captureScreenshot: () => boolean
  /** Those that wait for a prompt. */
  attachScreenshots: () => boolean
  openModelPicker: () => void
  openSettings: () => void
  startNewThread: () => void
}): ComposerKeys {
  const match = (event: KeyboardEvent, ...ids: ShortcutCommandId[]) =>
    matchShortcutEvent(event, ids, actions.bindings(), { extraScopes: ['aiPanePrompt', 'aiPane'] })
  const breaksLine = useLineBreakKey()

  /** True when it acted. */
  function run(event: KeyboardEvent): boolean {
    if (isTabOnControl(event)) return false
    if (!actions.isSuggesting()) {
      if (match(event, 'cycleAiMode')) return actions.cycleMode()
      // On a button Enter presses that.
      const isWriting = isEditableElement(event.target) && !breaksLine(event)
      const steering = isWriting ? match(event, 'steerNowAiGeneration', 'steerAiGeneration') : null
      if (steering) {
        if (actions.holdsBack?.(event)) return true
        // It cuts off what the agent asks, too, whenever that was written.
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
      if (actions.holdsBack?.(event, !!steerAiGeneration)) return true
      // The pane's own command has the same key: with nothing written it means the proposal.
      const accepts = !!acceptAiNextStep && keyEventMatchesBinding(event, acceptAiNextStep)
      // Where this is the only key that sends, it does all.
      if (!accepts || !actions.acceptNextStep()) (steerAiGeneration ? actions.queue : actions.submit)()
      event.preventDefault()
      return true
    },
  }
}
