import { watch } from 'vue'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import type { LiveBlock } from './useLiveBlock.ts'

const HOME = '\x1b[H'
/** The cursor goes to the screen's first place before anything is written. A program may set up its screen on its own first. */
const paintsScreen = ({ bytes }: HeldTerminalBlock) =>
  bytes.slice(0, 2).some(chunk => String.fromCharCode(...chunk.subarray(0, 64)).includes(HOME))

/**
 * Most output is read where it goes on. But `top` and its like paint the same screen again and again, which says the most in
 * its first lines: it is shown from there, until the person scrolls. Once there is more above that, as after a change of size, the
 * end is what it has painted last.
 */
export function usePaintedScreen(options: {
  live: LiveBlock
  block: () => HeldTerminalBlock | null
  rows: () => number
  /** Gives where that is. */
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
