import { computed, type ComputedRef, watch } from 'vue'
import {
  type LoadBlockOutput,
  type TerminalBlockSource,
  type TerminalBlockStream,
  useTerminalBlockStream,
} from './useTerminalBlockStream.ts'

export interface TerminalBlockMode {
  active: ComputedRef<boolean>
  stream: TerminalBlockStream
}
interface BlockModeOptions {
  /** Whether the terminal can show blocks. If so, blocks are tracked even while the plain terminal is shown. */
  available: () => boolean
  enabled: () => boolean
  /** Changes when the pane gets another shell. */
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
