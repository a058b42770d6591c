import { watch } from 'vue'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import type { LiveBlock } from './useLiveBlock.ts'

const HOME = '\x1b[H'
/** Whether the output begins by moving the cursor to the top left, at the latest in its second chunk. */
const paintsScreen = ({ bytes }: HeldTerminalBlock) =>
  bytes.slice(0, 2).some(chunk => String.fromCharCode(...chunk.subarray(0, 64)).includes(HOME))

/**
 * Most output is shown at its end. But programs such as `top` draw the same screen again and again, and its first lines matter
 * most. So it is shown from the top until the person scrolls. Once lines have scrolled off, as after a change of size, the end
 * is shown, because it has the latest screen.
 */
export function usePaintedScreen(options: {
  live: LiveBlock
  block: () => HeldTerminalBlock | null
  rows: () => number
  showFromTop: (blockId: string) => number
  scrollTop: () => number
  follow: () => void
}): void {
  const { screen, scrollback } = options.live
  let shownAt = NaN
  watch(
    () => !screen.value.alternate && screen.value.usedRows >= options.rows() && !scrollback.value.length,
    isFull => {
      const block = options.block()
      if (isFull && block && paintsScreen(block)) shownAt = options.showFromTop(block.id)
      else if (options.scrollTop() === shownAt) options.follow()
    },
    { flush: 'post' },
  )
}
