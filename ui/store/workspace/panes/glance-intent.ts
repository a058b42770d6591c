/**
 * Why a click or key press opens a glance, which is a pane for a quick look above the workspace. Either the setting says so, or
 * Alt is held.
 */
export type GlanceIntent = 'default' | 'modifier'

interface GlanceIntentOptions {
  enabled: () => boolean
  /** Whether a plain click opens a pane for a quick look (a glance). A click with Alt then opens it normally. */
  byDefault: () => boolean
}

const GESTURE = ['pointerdown', 'pointerup', 'click'] as const
const ACTIVATION_KEYS = ['Enter', ' ', 'Spacebar']

let options: GlanceIntentOptions | null = null
let pending: GlanceIntent | null = null
/** Whether Alt was held at the beginning of this click. The pane is then opened normally, even if Alt was released since. */
let isRefused = false
let isFromSidebar = false
let reset: ReturnType<typeof setTimeout> | undefined

/** Forgets the click or key press once all its handlers have run. */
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

/** Call for each pointer event and key press, so that the panes that it opens know whether to open as a glance. */
export function noteGlanceGesture(event: Event): void {
  if (!options?.enabled()) return
  if (event instanceof KeyboardEvent && !ACTIVATION_KEYS.includes(event.key)) return
  if (isWithin(event, '[data-app-sidebar]')) {
    isFromSidebar = true
    scheduleReset()
  }
  // In a terminal, clicks and keys belong to the program that runs there.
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
/**
 * Returns whether this event should open a pane for a quick look (a glance). For clicks that aren't tracked, such as those in a
 * terminal.
 */
export function getGlanceIntentForEvent({ altKey }: MouseEvent | KeyboardEvent): GlanceIntent | null {
  if (!options?.enabled()) return null
  if (options.byDefault()) return altKey ? null : 'default'
  return altKey ? 'modifier' : null
}
/** Calls `open` as if the click that caused it was still being handled. */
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
/**
 * Call when a shortcut is used. It counts as a click in the sidebar: what it opens must not stay hidden behind a pane for a quick
 * look.
 */
export function noteCommandActivation(): void {
  isFromSidebar = true
  scheduleReset()
}
