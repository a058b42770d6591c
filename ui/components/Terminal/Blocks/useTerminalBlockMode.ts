import { computed, type ComputedRef } from 'vue'
import { type TerminalBlockStream, useTerminalBlockStream } from './useTerminalBlockStream.ts'

/** Whether a terminal shows its commands as blocks, and those blocks. */
export interface TerminalBlockMode {
  active: ComputedRef<boolean>
  stream: TerminalBlockStream
}

export function useTerminalBlockMode({ enabled }: { enabled: () => boolean }): TerminalBlockMode {
  return { active: computed(enabled), stream: useTerminalBlockStream() }
}
