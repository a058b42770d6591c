import { tryOnScopeDispose } from '@vueuse/core'

// The window's only listeners for keys. Each further one would have its own idea of which keys are meant for it, and nobody could
// tell which of them is heard first.

type Hear = (event: KeyboardEvent) => void
/** Gives whether the key was used: nothing else hears it then. */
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

/** For what goes away or ends with any key, such as a tooltip. Watchers leave the key to the field that has the keyboard. */
export const watchKeys = (watch: Hear): (() => void) => add(watch, watchers)
/** For keys that neither a shortcut nor anything around the focus has used, such as Escape for a page. The latest comes first. */
export const hearSpareKeys = (hear: Hear): (() => void) => add(hear, spareKeys)
/**
 * For what a terminal or field must not hear although it has the keyboard, such as Escape in the middle of a drag. The latest
 * comes first, and shortcuts after that.
 */
export const takeKeys = (take: Take): (() => void) => add(take, takers)
/** Shortcuts come before the field that has the keyboard. */
export function setShortcutHandler(handle: Take): void {
  listen()
  handleShortcut = handle
}
