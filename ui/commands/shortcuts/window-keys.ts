import { tryOnScopeDispose } from '@vueuse/core'

// These are the window's only key listeners. If each module had its own, the order in which they get a key would depend on when
// they were registered.

type Hear = (event: KeyboardEvent) => void
/** Handles a key. If it returns true, the key was used, and no other listener gets it. */
type Take = (event: KeyboardEvent) => boolean
const watchers = new Set<Hear>()
const takers = new Set<Take>()
const spareKeys = new Set<Hear>()
let handleShortcut: Take = () => false
let isListening = false

function listen(): void {
  if (isListening) return
  isListening = true
  addEventListener(
    'keydown',
    event => {
      for (const watch of watchers) watch(event)
      if ([...takers].toReversed().some(take => take(event)) || handleShortcut(event)) event.stopPropagation()
    },
    { capture: true },
  )
  addEventListener('keydown', event => {
    for (const hear of [...spareKeys].toReversed()) if (!event.defaultPrevented) hear(event)
  })
}
function add<Listener>(listener: Listener, listeners: Set<Listener>): () => void {
  listen()
  listeners.add(listener)
  const stop = () => void listeners.delete(listener)
  tryOnScopeDispose(stop)
  return stop
}

/**
 * Registers a listener that learns of every key. For elements that any key closes, such as a tooltip. The key still reaches the
 * focused field.
 */
export const watchKeys = (watch: Hear): (() => void) => add(watch, watchers)
/**
 * Registers a listener for keys that nobody has used: no shortcut, and not the element with the focus. For example, Escape closes
 * a page. The newest listener comes first.
 */
export const hearSpareKeys = (hear: Hear): (() => void) => add(hear, spareKeys)
/**
 * Registers a listener that gets keys before the focused field or terminal, and before shortcuts. For example, Escape ends a
 * drag. The newest listener comes first.
 */
export const takeKeys = (take: Take): (() => void) => add(take, takers)
/** Sets the function that handles shortcuts. It gets each key before the focused field. */
export function setShortcutHandler(handle: Take): void {
  listen()
  handleShortcut = handle
}
