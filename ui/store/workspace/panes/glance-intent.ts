/** What the click or key press in progress asks for: a glance because the person always wants one, or because of Alt. */
export type GlanceIntent = 'default' | 'modifier'

interface GlanceIntentOptions {
  enabled: () => boolean
  /** A plain click gives a glance then, and one with Alt doesn't. */
  byDefault: () => boolean
}

const GESTURE = ['pointerdown', 'pointerup', 'click'] as const
const ACTIVATION_KEYS = ['Enter', ' ', 'Spacebar']

let options: GlanceIntentOptions | null = null
let pending: GlanceIntent | null = null
/** Alt was held in this gesture, which took back what the person wants by default. */
let isRefused = false
let isFromSidebar = false
let reset: ReturnType<typeof setTimeout> | undefined

/** Lives until all handlers of the gesture's last event have run. */
function scheduleReset(): void {
  clearTimeout(reset)
  reset = setTimeout(() => {
    pending = null
    isRefused = false
    isFromSidebar = false
  })
}
const isWithin = (event: Event, selector: string) =>
  event.target instanceof Element && event.target.closest(selector) !== null

/** `trackGlanceIntent` follows the pointer with it; key presses come from the window's only listener for keys. */
export function noteGlanceGesture(event: Event): void {
  if (!options?.enabled()) return
  if (event instanceof KeyboardEvent && !ACTIVATION_KEYS.includes(event.key)) return
  if (isWithin(event, '[data-app-sidebar]')) {
    isFromSidebar = true
    scheduleReset()
  }
  // What is clicked and typed there is the program's.
  if (isWithin(event, '.xterm, [data-terminal-surface]')) return
  const byDefault = options.byDefault()
  const { altKey } = event as MouseEvent | KeyboardEvent
  if (!byDefault && !altKey) return
  if (!byDefault) pending = 'modifier'
  else if (altKey) {
    pending = null
    isRefused = true
  } else if (!isRefused) pending = 'default'
  scheduleReset()
}

/** Follows clicks on the page; gives what ends that. */
export function trackGlanceIntent(target: EventTarget, installed: GlanceIntentOptions): () => void {
  options = installed
  for (const type of GESTURE) target.addEventListener(type, noteGlanceGesture, { capture: true })
  return () => {
    for (const type of GESTURE) target.removeEventListener(type, noteGlanceGesture, { capture: true })
    if (options === installed) options = null
  }
}
export function takePendingGlanceIntent(): GlanceIntent | null {
  const intent = pending
  pending = null
  return intent
}
export function peekGlanceIntent(): GlanceIntent | null {
  return pending
}
/** For a click that isn't followed, such as one into a terminal. */
export function getGlanceIntentForEvent({ altKey }: MouseEvent | KeyboardEvent): GlanceIntent | null {
  if (!options?.enabled()) return null
  if (options.byDefault()) return altKey ? null : 'default'
  return altKey ? 'modifier' : null
}
/** Lets something that a gesture asked for run a moment later, as if it were still in progress. */
export function withGlanceIntent<T>(intent: GlanceIntent | null, open: () => T): T {
  pending = intent
  try {
    return open()
  } finally {
    pending = null
  }
}
export function wasSidebarActivation(): boolean {
  return isFromSidebar
}
/** What a key leads to is to be seen as well, wherever it was pressed. */
export function noteCommandActivation(): void {
  isFromSidebar = true
  scheduleReset()
}
