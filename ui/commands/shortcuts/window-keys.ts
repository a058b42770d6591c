import { tryOnScopeDispose } from '@vueuse/core'

// The window's only listeners for keys. Each further one would have its own idea of which keys are meant for it, and nobody could
// tell which of them is heard first.

type Hear = (event: KeyboardEvent) => void
const watchers = new Set<Hear>()
const spareKeys = new Set<Hear>()
let handleShortcut: Hear | null = null
let isListening = false

function listen(): void {
  if (isListening) return
  isListening = true
  addEventListener(
    'keydown',
    event => {
      for (const watch of watchers) watch(event)
      handleShortcut?.(event)
    },
    { capture: true },
  )
  addEventListener('keydown', event => {
    for (const hear of [...spareKeys].toReversed()) if (!event.defaultPrevented) hear(event)
  })
}
function add(hear: Hear, listeners: Set<Hear>): () => void {
  listen()
  listeners.add(hear)
  const stop = () => void listeners.delete(hear)
  tryOnScopeDispose(stop)
  return stop
}

/** For what goes away or ends with any key, such as a tooltip. Watchers leave the key to the field that has the keyboard. */
export const watchKeys = (watch: Hear): (() => void) => add(watch, watchers)
/** For keys that neither a shortcut nor anything around the focus has used, such as Escape for a page. The latest comes first. */
export const hearSpareKeys = (hear: Hear): (() => void) => add(hear, spareKeys)
/** Shortcuts come before the field that has the keyboard. */
export function setShortcutHandler(handle: Hear): void {
  listen()
  handleShortcut = handle
}
