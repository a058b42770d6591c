import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, nextTick, ref, watch, watchEffect } from 'vue'
import { isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'
import type { TerminalBlockMode } from '../Blocks/useTerminalBlockMode.ts'
import type { TerminalEmulator } from '../Emulator/useTerminalEmulator.ts'
import { createPromptComposerModel, type PromptComposer } from './prompt-composer-model.ts'

export interface TerminalPromptController {
  composer: PromptComposer
  /** Whether the composer is available. A full-screen program may hide it (`hidden`). */
  shown: ComputedRef<boolean>
  hidden: ComputedRef<boolean>
  /** Whether no command is running, so that keys go to the composer. */
  idle: ComputedRef<boolean>
  /** Moves text typed into the terminal widget to the composer, and returns the part that is meant for a running program. */
  divertInput: (data: string) => string
}
export interface TerminalPromptOptions {
  paneId: string
  blockMode: TerminalBlockMode
  emulator: Pick<TerminalEmulator, 'terminal' | 'writeTerminalData' | 'autoFocusTerminal'>
  /** Element that contains the terminal, its blocks and the composer. */
  container: () => HTMLElement | null
  runtimeKey: () => string | null
  projectId: () => string | null
  isShellRunning: () => boolean
  beginNextShell: () => boolean
  onError: (error: unknown) => void
}

/** Whether the person types in another field or has selected output. The focus must then stay there. */
function isBusyElsewhere({ activeElement: active }: Document): boolean {
  if (!active || active.closest('.xterm, .cm-editor')) return false
  return active.matches('input, textarea') || getSelection()?.isCollapsed === false
}

/** Composer of a terminal. Moves the focus between the composer and the terminal widget. */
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
  // The composer disappears while a new shell starts. Typing must then continue in the terminal.
  watch(shown, async isShown => {
    if (isShown || !container()?.contains(document.activeElement)) return
    await nextTick()
    if (isPageLevelTarget(document.activeElement)) emulator.autoFocusTerminal()
  })
  // The focus moves to the program that a command has started, and back when it ends.
  watch(
    idle,
    isHere => {
      if (!container()?.contains(document.activeElement) || isBusyElsewhere(document)) return
      if (isHere) composer.focus()
      else composer.focusProcess()
    },
    { flush: 'post' },
  )
  // While the composer is used, Shift+Tab must lead from there to the blocks, and not into the terminal widget.
  watchEffect(() => {
    const field = emulator.terminal.value?.textarea
    if (field) field.tabIndex = idle.value ? -1 : 0
  })
  useEventListener(container, 'focusin', ({ target }) => {
    // Text typed into the widget would go to the shell's own prompt, which is hidden. Focus the composer instead.
    const isWidget = target instanceof Element && target.closest('.xterm')
    if (idle.value && isWidget) composer.focus()
  })
  // Text typed while the list of blocks is focused goes to the composer or program. With a selection, shortcuts stay in the list.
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
  }
}
