/** How often to check which frame has the focus. The page gets no event when the focus moves from one frame to another. */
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
  // Look after the window's `blur` event, as the frame becomes the active element only then.
  setTimeout(look)
  clearInterval(timer)
  timer = setInterval(look, LOOK_MS)
}
function stopLooking(): void {
  clearInterval(timer)
  holder = null
}

/**
 * Calls `enter` when a frame within `surface` gets the focus. The page receives no events from inside frames. Returns a function
 * that stops watching.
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
    // If the surface was taken over by another pane, leave that pane's entry.
    if (guests.get(surface) !== guest) return
    guests.delete(surface)
    delete surface.dataset.guestOfPane
    if (guests.size) return
    stopLooking()
    window.removeEventListener('blur', startLooking)
    window.removeEventListener('focus', stopLooking)
  }
}
/**
 * Calls `hear` when a frame gets the focus, as browsers send no `focusin` event for that. Used by code that returns the focus
 * later.
 */
export function onGuestFocus(hear: Hear): () => void {
  hearers.add(hear)
  return () => void hearers.delete(hear)
}
