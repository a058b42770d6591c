import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, nextTick, ref, watch, watchEffect } from 'vue'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import type { TerminalBlockMode } from '../Blocks/useTerminalBlockMode.ts'
import type { TerminalEmulator } from '../Emulator/useTerminalEmulator.ts'
import { createPromptComposerModel, type PromptComposer } from './prompt-composer-model.ts'

export interface TerminalPromptController {
  composer: PromptComposer
  /** The composer is there, though a program that fills the screen may hide it. */
  shown: ComputedRef<boolean>
  hidden: ComputedRef<boolean>
  /** The composer takes the keyboard: no command runs. */
  idle: ComputedRef<boolean>
  /** Takes what was typed into the widget, whose prompt nobody sees; answers what is left for the program. */
  divertInput: (data: string) => string
  /** The same for what was typed before it was known that the shell waits for a command. */
  claimInput: (keys: string) => string
}
export interface TerminalPromptOptions {
  paneId: string
  blockMode: TerminalBlockMode
  emulator: Pick<TerminalEmulator, 'terminal' | 'writeTerminalData' | 'autoFocusTerminal'>
  /** The terminal with all that belongs to it. */
  container: () => HTMLElement | null
  runtimeKey: () => string | null
  projectId: () => string | null
  isShellRunning: () => boolean
  beginNextShell: () => boolean
  onError: (error: unknown) => void
}

/** Enter, Backspace and Ctrl+C each mean something by themselves. */
// eslint-disable-next-line no-control-regex
const SINGLE_KEYS = /[\r\x7f\x03]|[^\r\x7f\x03]+/g

/** Who writes in a field beside the two, or selects what a command has printed, keeps the keyboard. */
function isBusyElsewhere({ activeElement: active }: Document): boolean {
  if (!active || active.closest('.xterm, .cm-editor')) return false
  return active.matches('input, textarea') || getSelection()?.isCollapsed === false
}

/** The composer of one terminal, and which of the two has the keyboard. */
export function useTerminalPromptController({
  blockMode,
  container,
  emulator,
  ...place
}: TerminalPromptOptions): TerminalPromptController {
  const { active, stream } = blockMode
  const composer = createPromptComposerModel({
    ...place,
    stream,
    writeInput: emulator.writeTerminalData,
    focusProcess: () => emulator.terminal.value?.focus(),
  })
  const shown = computed(() => active.value && stream.sawMarks.value)
  const fillsScreen = ref(false)
  watch(
    emulator.terminal,
    (widget, _, onCleanup) => {
      fillsScreen.value = widget?.buffer.active.type === 'alternate'
      const listener = widget?.buffer.onBufferChange(({ type }) => (fillsScreen.value = type === 'alternate'))
      onCleanup(() => listener?.dispose())
    },
    { immediate: true },
  )
  const hidden = computed(() => active.value && fillsScreen.value)
  const idle = computed(() => shown.value && !hidden.value && composer.ownsKeys())
  // The pane may have got a shell that only starts: the composer goes, and who writes in it writes to that shell.
  watch(shown, async isShown => {
    if (isShown || !container()?.contains(document.activeElement)) return
    await nextTick()
    if (isPageLevelTarget(document.activeElement)) emulator.autoFocusTerminal()
  })
  // Who writes a command goes on in the program that it starts, and back.
  watch(
    idle,
    isHere => {
      if (!container()?.contains(document.activeElement) || isBusyElsewhere(document)) return
      if (isHere) composer.focus()
      else composer.focusProcess()
    },
    { flush: 'post' },
  )
  // Shift+Tab leads past the widget to the commands.
  watchEffect(() => {
    const field = emulator.terminal.value?.textarea
    if (field) field.tabIndex = idle.value ? -1 : 0
  })
  useEventListener(container, 'focusin', ({ target }) => {
    // The widget would type at the shell's own prompt, which nobody sees.
    const isWidget = target instanceof Element && target.closest('.xterm')
    if (idle.value && isWidget) composer.focus()
  })
  // The list keeps the keyboard while something is selected there.
  useEventListener(container, 'keydown', event => {
    const { altKey, ctrlKey, key, metaKey, target } = event
    const isList = target instanceof Element && target.role === 'log'
    const isForList = (altKey || ctrlKey || metaKey) && getSelection()?.isCollapsed === false
    const isWritten = key.length === 1 || key === 'Enter' || key === 'Backspace'
    if (!shown.value || hidden.value || !isList || !isWritten || isForList) return
    if (idle.value) composer.focus()
    else composer.focusProcess()
  })
  return {
    composer,
    shown,
    hidden,
    idle,
    divertInput(data) {
      if (!idle.value) {
        composer.notePassed(data)
        return data
      }
      composer.takeKeys(data)
      return ''
    },
    claimInput(keys) {
      // Another shell may be about to begin, and reads them itself.
      if (!idle.value || !stream.atPrompt.value) return keys
      // The shell will tell of nothing that it never got.
      composer.notePassed('\r')
      for (const part of keys.match(SINGLE_KEYS)!) composer.takeKeys(part)
      return ''
    },
  }
}
