import { type ShortcutScopeDefinition, shortcutScopes } from '@/settings/shortcuts/shortcut-scopes.ts'
import { areShortcutsBlockedByModal } from './modal-tracker.ts'

const IMPLICIT = ['pane', 'paneNavigation', 'workspace', 'global'] as const
const scopes: Readonly<Record<string, ShortcutScopeDefinition | undefined>> = shortcutScopes
const EDITABLE = 'input, textarea, select, [contenteditable="true"], [role="textbox"]'

/** Whether a person types there, so that plain keys are text. */
export function isEditableElement(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(EDITABLE) !== null
}
/** Whether the keyboard is nowhere, so that an event belongs to the page as a whole. */
export function isPageLevelTarget(target: EventTarget | null): boolean {
  return !(target instanceof Element) || target === document.body || target === document.documentElement
}
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const BESIDE_PANES = `[data-window-part="explorer"], ${RAIL}`
/** Whether the keyboard is in the explorer or with the assistant, which lie on one side of all panes. */
export function isBesidePanes(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(BESIDE_PANES) !== null
}
/** A name that is being written in the explorer would be ended by that; what the assistant is told stays as it is. */
export function mayLeadBackToPanes(target: EventTarget | null): boolean {
  if (!isBesidePanes(target)) return false
  const isKept = !isEditableElement(target) || (target as Element).closest(RAIL) !== null
  return isKept && resolveShortcutScopes(target, { treatAsNonEditable: true }).includes('workspace')
}
/**
 * Whether the key is Tab on a button, in a field of a form or on a text that is read: it leads on from there, with Shift
 * back, whatever else it may mean. Prompts are no such fields.
 */
export function isTabOnControl({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  const isOnControl =
    target instanceof HTMLElement &&
    (target.tabIndex >= 0 || target.matches('[data-ai-transcript]')) &&
    !target.closest('[contenteditable="true"], [role="textbox"]')
  return key === 'Tab' && !ctrlKey && !metaKey && !altKey && isOnControl
}

/** A small window over a pane that does what it was asked for: that goes on without it, and so may the person. */
const AT_WORK = '[data-reka-popper-content-wrapper] [role="dialog"]:has(button[aria-busy="true"])'
function isDialogBoundary(element: Element): boolean {
  const role = element.getAttribute('role')
  const scope = element.getAttribute('data-shortcut-scope')
  const isDialog = role === 'dialog' || role === 'alertdialog'
  return isDialog && scope !== 'glance' && scope !== 'paneOverlay' && !element.matches(AT_WORK)
}

interface ShortcutScopeMarkers {
  /** Marked scopes, the innermost first. */
  markers: string[]
  inPane: boolean
  /** How many of the markers lie in the innermost dialog; null outside of dialogs. */
  dialogBoundary: number | null
  /** Inside an editor that has keys of its own. */
  editorKeys: boolean
}
function collectShortcutScopeMarkers(target: Element): ShortcutScopeMarkers {
  const markers: string[] = []
  let dialogBoundary: number | null = null
  let inPane = false
  let editorKeys = false
  for (let element: Element | null = target; element; element = element.parentElement) {
    editorKeys ||= element.hasAttribute('data-shortcut-editor-keys')
    const name = element.getAttribute('data-shortcut-scope')
    if (name && scopes[name]?.kind === 'marker' && !markers.includes(name)) {
      markers.push(name)
      inPane ||= scopes[name].inPane
    }
    inPane ||= element.hasAttribute('data-shortcut-pane')
    if (dialogBoundary === null && isDialogBoundary(element)) dialogBoundary = markers.length
  }
  return { markers, inPane, dialogBoundary, editorKeys }
}

interface ResolveOptions {
  extraScopes?: readonly string[]
  /** For a terminal, whose hidden text field is only its way to hear keys. */
  treatAsNonEditable?: boolean
}

/** Where a key was pressed, the innermost scope first. A dialog cuts off the pane beneath it. */
export function resolveShortcutScopes(target: EventTarget | null, options: ResolveOptions = {}): string[] {
  const { extraScopes = [], treatAsNonEditable = false } = options
  if (!(target instanceof HTMLElement)) return [...extraScopes, ...IMPLICIT]
  const { markers, inPane, dialogBoundary, editorKeys } = collectShortcutScopeMarkers(target)
  const candidates = [...new Set([...markers, ...extraScopes])]
  const isCut = dialogBoundary !== null || (!inPane && areShortcutsBlockedByModal())
  const inside = dialogBoundary ?? markers.length
  // With the keyboard nowhere, as after a dialog whose opener has gone, the pane that is marked as active has it.
  const isNowhere = target === document.body
  const hasPane = !isCut && (inPane || isNowhere || candidates.some(name => scopes[name]!.inPane))
  const isEditable = !treatAsNonEditable && isEditableElement(target)

  const isAllowed = (name: string) => {
    const scope = scopes[name]!
    return !(isEditable && scope.editable === 'skips') && !(editorKeys && scope.editorKeys === 'skips')
  }
  const kept = candidates.filter(
    (name, index) => isAllowed(name) && (!isCut || index < inside || !scopes[name]!.inPane),
  )
  const implicit = IMPLICIT.filter(name => {
    if (isCut) return name === 'global'
    return hasPane || (name !== 'pane' && name !== 'paneNavigation')
  }).filter(isAllowed)
  return [...kept, ...implicit]
}
