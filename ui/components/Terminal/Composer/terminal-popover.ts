import type { AutocompleteAnchor } from './useTerminalAutocomplete.ts'

const EDGE = 8
const WIDTH = 460
const HEIGHT = 360

/** Where something stands that opens at a cursor, within the window. */
export function placeTerminalPopover(
  { x, y, flipUp }: AutocompleteAnchor,
  window: { width: number; height: number },
  tallest = HEIGHT,
) {
  const width = Math.max(0, Math.min(WIDTH, window.width - 2 * EDGE))
  const left = Math.max(EDGE, Math.min(x, window.width - EDGE - width))
  const room = flipUp ? y - EDGE : window.height - y - EDGE
  return { left, top: y, width, maxHeight: Math.max(0, Math.min(tallest, room)), flipUp }
}
