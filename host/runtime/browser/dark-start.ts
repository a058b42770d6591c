import { setTimeout as delay } from 'node:timers/promises'
import { findWindow } from '../desktop/desktop-fullscreen.ts'
import { XDisplay } from '../desktop/x-display.ts'

const DARK = 0x18181b
const LOOK_MS = 15
const PATIENCE_MS = 8000

/** Covers the window with a dark one until the page is painted, as the browser first shows a white background. */
export function coverUntilPainted(pid: number, painted: Promise<unknown>): void {
  void XDisplay.use(async display => {
    let window: number | null = null
    for (; !window; await delay(LOOK_MS)) window = await findWindow(display, pid)
    await display.cover(window, DARK)
    await painted
  }, PATIENCE_MS)
}
