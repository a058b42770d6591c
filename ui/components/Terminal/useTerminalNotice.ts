/*
 * Gives the text of a notice for a terminal that is starting or reconnecting, and null otherwise.
 * A reason is derived from the phase, and each change of it clears the text and starts a new
 * delay.
 */
import { type Ref, ref, watch } from 'vue'
import type { TerminalAttachPhase } from '@/model/terminals/terminal-attach-client.ts'

export function useTerminalNotice(
  phase: Readonly<Ref<TerminalAttachPhase>>,
  isStarting: () => boolean,
): Ref<string | null> {
  const notice = ref<string | null>(null)
  const reason = () => {
    if (isStarting()) return 'starting'
    // A terminal that couldn't be connected (`detached`) shows its error instead of this notice.
    return phase.value === 'live' || phase.value === 'detached' ? null : 'reconnecting'
  }
  watch(
    reason,
    (now, _, onCleanup) => {
      notice.value = null
      if (!now) return
      const [text, delay] = now === 'starting' ? ['Starting shell...', 300] : ['Reconnecting terminal…', 2000]
      // The cleanup stops this timer when the reason changes, so a connection that is back within
      // two seconds shows no notice.
      const timer = setTimeout(() => (notice.value = text as string), delay as number)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return notice
}
