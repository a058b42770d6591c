import { nextTick, type Ref, ref, watch } from 'vue'
import type { TerminalEmulator } from './Emulator/useTerminalEmulator.ts'

/** More rows than the backend keeps of most outputs. */
const MOST_ROWS = 20_000

/**
 * A terminal keeps few lines, because hardly any are read again. After scrolling up to the first one, the person is offered the
 * earlier lines.
 */
export function useEarlierOutput(
  {
    refillTerminal,
    connectionPhase,
    terminal,
  }: Pick<TerminalEmulator, 'refillTerminal' | 'connectionPhase' | 'terminal'>,
  /** Number of lines that the terminal keeps; null for the default. */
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
