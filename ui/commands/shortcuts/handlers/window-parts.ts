import { areShortcutsBlockedByModal } from '../modal-tracker.ts'
import type { ShortcutHandlerGroup } from './types.ts'

/** Parts of the window, in the order in which they are visited. */
const PARTS = [
  'nav[aria-label="Project spaces"]',
  '[data-inbox-overlay] [aria-label="Inbox"]',
  '[data-inbox-overlay] [aria-label="Inbox detail"]',
  '[data-window-part="explorer"]',
  '[aria-label="Workspace tabs"]',
  '[data-glance-host]',
  '[data-workspace-active-leaf]',
  // This is shown instead if the tab has no panes.
  '[data-pane-focus-target][data-shortcut-scope="emptyPane"]',
  '.velmora-toast-overlay:has(li)',
]
/** Elements that get the focus when a part of the window is entered. The first one found is taken. */
const FIRST_STOPS = [
  '[data-inbox-key][tabindex="0"]',
  '[data-shortcut-scope="aiPendingInput"]',
  '[data-shortcut-scope="aiPanePrompt"] [role="textbox"]',
  '[role="treeitem"][tabindex="0"]',
  '[role="tab"][aria-selected="true"]',
  'li[tabindex="0"]',
  'button:not([disabled], [tabindex="-1"]), a[href], input, [tabindex="0"]',
]

const isInSight = (part: HTMLElement) =>
  part.checkVisibility({ visibilityProperty: true }) && !part.closest('[inert]')

const NOTICES = '.velmora-toast-overlay li'
/** Focuses the action of the latest toast, and then those of earlier ones. */
function enterNotice(): boolean {
  const notices = [...document.querySelectorAll<HTMLElement>(NOTICES)].filter(isInSight)
  const at = notices.findIndex(notice => notice.contains(document.activeElement))
  const next = notices.at(at < 0 ? -1 : at - 1)
  ;(next?.querySelector('button') ?? next)?.focus()
  return !!next
}

/** Creates the handlers that move the focus between the parts of the window, and to the actions of toasts. */
export const createWindowPartShortcutHandlers: ShortcutHandlerGroup = ({
  activePaneId,
  requestPaneFocus,
}) => {
  const places = new Map<string, HTMLElement>()
  const shown = () =>
    PARTS.flatMap(selector => {
      const part = [...document.querySelectorAll<HTMLElement>(selector)].find(isInSight)
      return part ? [{ selector, part }] : []
    })

  function enter({ part, selector }: { part: HTMLElement; selector: string }): boolean {
    const before = places.get(selector)
    // Each part remembers its last focused element. Don't return to a tab that is no longer selected.
    const isLeft = before?.matches('[role="tab"][aria-selected="false"]')
    const isReachable = before?.isConnected && part.contains(before) && before.checkVisibility() && !isLeft
    const stops = isReachable
      ? [before]
      : FIRST_STOPS.flatMap(selector => [...part.querySelectorAll<HTMLElement>(selector)])
    for (const stop of stops) {
      stop.focus()
      if (part.contains(document.activeElement)) return true
    }
    // If nothing in the active pane could take the focus, let the pane choose an element itself.
    if (selector !== '[data-workspace-active-leaf]' || !activePaneId.value) return false
    requestPaneFocus(activePaneId.value)
    return true
  }
  function moveToPart(isBack: boolean): void {
    const { activeElement } = document
    const parts = shown()
    const at = parts.findIndex(({ part }) => part.contains(activeElement))
    if (at >= 0) places.set(parts[at]!.selector, activeElement as HTMLElement)
    const step = isBack ? -1 : 1
    let next = at < 0 && isBack ? 0 : at
    for (let tried = 0; tried < parts.length; tried++) {
      next = (next + step + parts.length) % parts.length
      if (enter(parts[next]!)) return
    }
  }
  const toPart = (isBack: boolean) => () => {
    if (areShortcutsBlockedByModal()) return false
    moveToPart(isBack)
    return true
  }
  return {
    focusNextWindowPart: toPart(false),
    focusPreviousWindowPart: toPart(true),
    focusNotice: enterNotice,
  }
}
