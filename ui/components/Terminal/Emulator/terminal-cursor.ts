import type { Terminal } from '@xterm/xterm'

const BLINK_MS = 500
/** The cursor stops blinking after this time without typing, because the person has found it by then. */
const ENOUGH_MS = 10_000

/**
 * Lets the cursor blink once a second. With the widget's own animation, the browser draws the window sixty times a second; here
 * it draws only when the cursor changes.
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
    // While the person types, the cursor stays visible.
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
