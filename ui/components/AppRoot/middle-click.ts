import { interactiveElementSelector } from '@/components/Common/card-click.ts'
import { withPaneActivation } from '@/store/workspace/pane-activation.ts'

const PANE_OPEN = '[data-pane-open], .pane-open-target'
const UNAVAILABLE = '[inert], :disabled, [aria-disabled="true"], [data-disabled]'
const EDITABLE = '[contenteditable]:not([contenteditable="false"])'
const PASTE_WINDOW_MS = 500
const MIDDLE = 1

type Listener = (event: Event) => void

function listen(types: string[], listener: Listener): () => void {
  for (const type of types) document.addEventListener(type, listener, { capture: true })
  return () => {
    for (const type of types) document.removeEventListener(type, listener, { capture: true })
  }
}

/** The element under a middle click that opens a pane, if there is one. */
export function middleClickPaneOpenTarget(event: MouseEvent): HTMLElement | null {
  if (event.button !== MIDDLE || !(event.target instanceof Element)) return null
  if (event.target.closest(EDITABLE)) return null
  const candidate = event.target.closest<HTMLElement>(PANE_OPEN)
  if (!candidate || candidate.dataset.paneOpen === 'false') return null
  if (candidate.closest(`${UNAVAILABLE}, ${EDITABLE}`)) return null
  const control = event.target.closest(interactiveElementSelector)
  const ownControl = control !== null && control !== candidate && candidate.contains(control)
  return ownControl ? null : candidate
}

/** A middle click on what opens a pane opens it in a new tab; with Shift the tab comes to the front. */
export function installMiddleClickNewTab(): () => void {
  const release = [
    listen(['pointerdown', 'mousedown', 'pointerup', 'mouseup'], event => {
      if (!middleClickPaneOpenTarget(event as MouseEvent)) return
      event.preventDefault()
      event.stopPropagation()
    }),
    listen(['auxclick'], event => {
      const target = middleClickPaneOpenTarget(event as MouseEvent)
      if (!target) return
      event.preventDefault()
      event.stopPropagation()
      const edge = target.closest('[data-pane-open-delegate]') ?? target
      const stop = (click: Event) => click.stopPropagation()
      edge.addEventListener('click', stop)
      try {
        withPaneActivation({ placement: 'newTab', focus: (event as MouseEvent).shiftKey }, () =>
          target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, button: 0 })),
        )
      } finally {
        edge.removeEventListener('click', stop)
      }
    }),
  ]
  return () => release.forEach(end => end())
}

/** Keeps a middle click from also pasting the selection. */
export function suppressMiddleClickPaste(): () => void {
  let last = -Infinity
  const release = [
    listen(['mousedown', 'mouseup', 'auxclick'], event => {
      if ((event as MouseEvent).button === MIDDLE) last = event.timeStamp
    }),
    listen(['paste'], event => {
      if (event.timeStamp - last >= PASTE_WINDOW_MS) return
      event.preventDefault()
      event.stopImmediatePropagation()
    }),
  ]
  return () => release.forEach(end => end())
}
