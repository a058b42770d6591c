/** Why the current click or key press opens a glance: because of the setting, or because of Alt. */
export type GlanceIntent = 'default' | 'modifier'

interface GlanceIntentOptions {
  enabled: () => boolean
  /** Plain clicks open a glance, and clicks with Alt don't. */
  byDefault: () => boolean
}

const GESTURE = ['pointerdown', 'pointerup', 'click'] as const
const ACTIVATION_KEYS = ['Enter', ' ', 'Spacebar']

let options: GlanceIntentOptions | null = null
let pending: GlanceIntent | null = null
/** Alt was held during an earlier event of this gesture, so the default glance is cancelled. */
let isRefused = false
let isFromSidebar = false
let reset: ReturnType<typeof setTimeout> | undefined

/** Resets after all handlers of the gesture's last event have run. */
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

/** Called by `trackGlanceIntent` for pointer events, and by the window's only key listener for key presses. */
export function noteGlanceGesture(event: Event): void {
  if (!options?.enabled()) return
  if (event instanceof KeyboardEvent && !ACTIVATION_KEYS.includes(event.key)) return
  if (isWithin(event, '[data-app-sidebar]')) {
    isFromSidebar = true
    scheduleReset()
  }
  // Clicks and keys in a terminal belong to the program that runs in it.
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
/** For clicks that aren't tracked, such as those in a terminal. */
export function getGlanceIntentForEvent({ altKey }: MouseEvent | KeyboardEvent): GlanceIntent | null {
  if (!options?.enabled()) return null
  if (options.byDefault()) return altKey ? null : 'default'
  return altKey ? 'modifier' : null
}
/** Runs `open` with the intent of a gesture that has ended meanwhile. */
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
/** A shortcut counts as a click in the sidebar: what it opens must become visible. */
export function noteCommandActivation(): void {
  isFromSidebar = true
  scheduleReset()
}
