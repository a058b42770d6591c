import type { Terminal } from '@xterm/xterm'

const BLINK_MS = 500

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
    show(false)
  }
  textarea?.addEventListener('focus', () => {
    stop()
    // While something is typed the cursor stands still.
    timer = setInterval(() => show(!isOff && performance.now() - moved > BLINK_MS), BLINK_MS)
  })
  textarea?.addEventListener('blur', stop)
  terminal.onCursorMove(() => {
    moved = performance.now()
    show(false)
  })
  terminal.loadAddon({ activate: () => {}, dispose: stop })
}
