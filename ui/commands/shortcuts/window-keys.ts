import { tryOnScopeDispose } from '@vueuse/core'

// The only key listeners of the window. With separate listeners, the order in which they get a key would depend on when they were
// registered.

type Hear = (event: KeyboardEvent) => void
/** Returns whether the key was used; then no other listener gets it. */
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

/** For elements that any key closes, such as a tooltip. The key still reaches the focused field. */
export const watchKeys = (watch: Hear): (() => void) => add(watch, watchers)
/** For keys that no shortcut or focused element has used, such as Escape for a page. The newest listener comes first. */
export const hearSpareKeys = (hear: Hear): (() => void) => add(hear, spareKeys)
/**
 * For keys that the focused terminal or field must not get, such as Escape while dragging. The newest listener comes first,
 * before shortcuts.
 */
export const takeKeys = (take: Take): (() => void) => add(take, takers)
/** Shortcuts are handled before the focused field gets the key. */
export function setShortcutHandler(handle: Take): void {
  listen()
  handleShortcut = handle
}
