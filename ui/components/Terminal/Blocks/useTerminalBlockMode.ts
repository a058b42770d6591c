import { computed, type ComputedRef, watch } from 'vue'
import {
  type LoadBlockOutput,
  type TerminalBlockSource,
  type TerminalBlockStream,
  useTerminalBlockStream,
} from './useTerminalBlockStream.ts'

/** Whether a terminal shows its commands as blocks, and those blocks. */
export interface TerminalBlockMode {
  active: ComputedRef<boolean>
  stream: TerminalBlockStream
}
interface BlockModeOptions {
  /** The terminal could show blocks: then they are followed, also while it doesn't. */
  available: () => boolean
  enabled: () => boolean
  /** Tells one shell from another. */
  streamKey: () => string
  loadOutput: LoadBlockOutput
}

export function useTerminalBlockMode({ available, enabled, streamKey, loadOutput }: BlockModeOptions) {
  const source: TerminalBlockSource = useTerminalBlockStream({ loadOutput })
  const active = computed(enabled)
  watch(streamKey, source.clear, { flush: 'sync' })
  const onBytes: TerminalBlockSource['onBytes'] = (...piece) => {
    if (available()) source.onBytes(...piece)
  }
  return {
    active,
    stream: source,
    source,
    onBytes,
    filterBytes: (bytes: Uint8Array) => (enabled() ? source.filterBytes(bytes) : bytes),
  }
}
