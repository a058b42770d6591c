/** The page isn't told when the keyboard goes from one frame into another, so it looks this often while one has it. */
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
  // Only after the window has lost the keyboard does the frame have it.
  setTimeout(look)
  clearInterval(timer)
  timer = setInterval(look, LOOK_MS)
}
function stopLooking(): void {
  clearInterval(timer)
  holder = null
}

/**
 * Calls `enter` when the person goes into a frame within `surface`, by a press or a key: the page itself gets neither.
 * Gives back what ends it.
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
    // It may be another pane's by now.
    if (guests.get(surface) !== guest) return
    guests.delete(surface)
    delete surface.dataset.guestOfPane
    if (guests.size) return
    stopLooking()
    window.removeEventListener('blur', startLooking)
    window.removeEventListener('focus', stopLooking)
  }
}
/** For whoever gives the keyboard back to where it was: no element tells that it went into a frame. */
export function onGuestFocus(hear: Hear): () => void {
  hearers.add(hear)
  return () => void hearers.delete(hear)
}
