import { nextTick, type Ref, ref, watch } from 'vue'
import { state } from '@/store/app/state.ts'
import type { TerminalEmulator } from './Emulator/useTerminalEmulator.ts'

/** Lines that the terminal keeps while it shows earlier output. Few outputs are longer. */
const MOST_ROWS = 20_000

/**
 * Offers earlier lines after the person has scrolled to the first one. A terminal keeps few lines, because hardly any are read
 * again.
 */
export function useEarlierOutput(
  {
    refillTerminal,
    connectionPhase,
    terminal,
  }: Pick<TerminalEmulator, 'refillTerminal' | 'connectionPhase' | 'terminal'>,
  /** Number of lines that the terminal keeps; null for the number in the settings. */
  scrollback: Ref<number | null>,
): { isMissed: Readonly<Ref<boolean>>; show: () => Promise<void> } {
  const isMissed = ref(false)
  let isFilling = false
  watch(
    terminal,
    (widget, _, onCleanup) => {
      isMissed.value = false
      const listener = widget?.onRender(() => {
        const { baseY, viewportY } = widget.buffer.active
        isMissed.value = viewportY === 0 && baseY > 0 && baseY >= widget.options.scrollback!
      })
      onCleanup(() => listener?.dispose())
    },
    { immediate: true },
  )
  // A higher limit fills the terminal again, because the lines that were cut before are only in the backend.
  watch(
    () => state.settings.terminalScrollbackLines,
    (lines, before) => lines > before && refillTerminal(),
  )
  watch(connectionPhase, phase => {
    if (phase !== 'live' || !isFilling) return
    isFilling = false
    terminal.value?.scrollToTop()
  })
  return {
    isMissed,
    async show() {
      scrollback.value = MOST_ROWS
      await nextTick()
      isFilling = true
      refillTerminal()
    },
  }
}
