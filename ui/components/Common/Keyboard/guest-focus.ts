/** Interval for checking which frame has the focus, as the page gets no event when it moves from one frame to another. */
const LOOK_MS = 250

const guests = new Map<HTMLElement, { enter: () => void; paneId: string }>()
type Hear = (frame: HTMLElement, paneId: string) => void
const hearers = new Set<Hear>()
let holder: Element | null = null
let timer: ReturnType<typeof setInterval> | undefined

function look(): void {
  const now = document.activeElement
  if (now === holder) return
  holder = now
  for (const [surface, { enter, paneId }] of guests) {
    if (!(now instanceof HTMLElement) || !surface.contains(now)) continue
    enter()
    for (const hear of hearers) hear(now, paneId)
  }
}
function startLooking(): void {
  // The frame becomes the active element only after the window's `blur` event.
  setTimeout(look)
  clearInterval(timer)
  timer = setInterval(look, LOOK_MS)
}
function stopLooking(): void {
  clearInterval(timer)
  holder = null
}

/**
 * Calls `enter` when a frame within `surface` gets the focus, as the page receives no events from inside it. Returns a function
 * that ends this.
 */
export function watchGuestFocus(surface: HTMLElement, paneId: string, enter: () => void): () => void {
  if (!guests.size) {
    window.addEventListener('blur', startLooking)
    window.addEventListener('focus', stopLooking)
  }
  const guest = { enter, paneId }
  guests.set(surface, guest)
  surface.dataset.guestOfPane = paneId
  return () => {
    // The surface may belong to another pane by now.
    if (guests.get(surface) !== guest) return
    guests.delete(surface)
    delete surface.dataset.guestOfPane
    if (guests.size) return
    stopLooking()
    window.removeEventListener('blur', startLooking)
    window.removeEventListener('focus', stopLooking)
  }
}
/** Called when a frame gets the focus, for code that returns the focus later: no `focusin` event is sent for frames. */
export function onGuestFocus(hear: Hear): () => void {
  hearers.add(hear)
  return () => void hearers.delete(hear)
}
