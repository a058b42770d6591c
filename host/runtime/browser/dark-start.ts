import { setTimeout as delay } from 'node:timers/promises'
import { findWindow } from '../desktop/desktop-fullscreen.ts'
import { XDisplay } from '../desktop/x-display.ts'

const DARK = 0x18181b
const LOOK_MS = 15
const PATIENCE_MS = 8000

/**
 * Between the window and its first page the browser shows white for a moment, which blinds in a dark room. Until the page is
 * painted, something dark lies over it.
 */
export function coverUntilPainted(pid: number, painted: Promise<unknown>): void {
  void XDisplay.use(async display => {
    let window: number | null = null
    for (; !window; await delay(LOOK_MS)) window = await findWindow(display, pid)
    await display.cover(window, DARK)
    await painted
  }, PATIENCE_MS)
}
