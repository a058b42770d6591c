import type { Terminal } from '@xterm/xterm'

const BLINK_MS = 500
/** It has been found by then. */
const ENOUGH_MS = 10_000

/**
 * Lets the cursor blink twice a second. The widget does it by an animation, for which the browser draws the window anew
 * sixty times a second; here it is drawn only when the cursor changes.
 */
export function blinkCursor(terminal: Terminal, place: HTMLElement): void {
  const { textarea } = terminal
  let timer: ReturnType<typeof setInterval> | undefined
  let isOff = false
  let moved = 0
  function show(off: boolean): void {
    if (off !== isOff) place.classList.toggle('terminal-cursor-off', (isOff = off))
  }
  function stop(): void {
    clearInterval(timer)
    timer = undefined
    show(false)
  }
  function blink(): void {
    const still = performance.now() - moved
    if (still > ENOUGH_MS) stop()
    // While something is typed the cursor stands still.
    else show(!isOff && still > BLINK_MS)
  }
  function start(): void {
    moved = performance.now()
    show(false)
    if (document.activeElement === textarea) timer ??= setInterval(blink, BLINK_MS)
  }
  textarea?.addEventListener('focus', start)
  textarea?.addEventListener('blur', stop)
  terminal.onCursorMove(start)
  terminal.loadAddon({ activate: () => {}, dispose: stop })
}
