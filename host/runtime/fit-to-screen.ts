import type { Bounds } from './types.ts'

/** Moves and shrinks a window to fit on the screen. */
export function fitToScreen(window: Bounds, screen: Bounds): Bounds {
  const width = Math.min(window.width, screen.width)
  const height = Math.min(window.height, screen.height)
  return {
    x: Math.max(screen.x, Math.min(window.x, screen.x + screen.width - width)),
    y: Math.max(screen.y, Math.min(window.y, screen.y + screen.height - height)),
    width,
    height,
  }
}
