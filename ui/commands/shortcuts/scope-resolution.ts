import { type ShortcutScopeDefinition, shortcutScopes } from '@/settings/shortcuts/shortcut-scopes.ts'
import { areShortcutsBlockedByModal } from './modal-tracker.ts'

const IMPLICIT = ['pane', 'paneNavigation', 'workspace', 'global'] as const
const scopes: Readonly<Record<string, ShortcutScopeDefinition | undefined>> = shortcutScopes
const EDITABLE = 'input, textarea, select, [contenteditable="true"], [role="textbox"]'

/** Whether the element is a text field, where keys without modifiers type text. */
export function isEditableElement(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(EDITABLE) !== null
}
/** Whether no element has the focus, so that keys go to the page as a whole. */
export function isPageLevelTarget(target: EventTarget | null): boolean {
  return !(target instanceof Element) || target === document.body || target === document.documentElement
}
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const BESIDE_PANES = `[data-window-part="explorer"], ${RAIL}`
/** Whether the focus is in the explorer or the assistant. */
export function isBesidePanes(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(BESIDE_PANES) !== null
}
/**
 * Whether shortcuts that focus a pane work here. They don't while a name is edited in the explorer, because losing the focus
 * would end that. The assistant keeps its text, so there they do.
 */
export function mayLeadBackToPanes(target: EventTarget | null): boolean {
  if (!isBesidePanes(target)) return false
  const isKept = !isEditableElement(target) || (target as Element).closest(RAIL) !== null
  return isKept && resolveShortcutScopes(target, { treatAsNonEditable: true }).includes('workspace')
}
/**
 * Whether Tab was pressed on a control or on text that can have the focus. It then moves the focus, even if it is also a
 * shortcut. In prompts it doesn't.
 */
export function isTabOnControl({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  const isOnControl =
    target instanceof HTMLElement &&
    (target.tabIndex >= 0 || target.matches('[data-ai-transcript]')) &&
    !target.closest('[contenteditable="true"], [role="textbox"]')
  return key === 'Tab' && !ctrlKey && !metaKey && !altKey && isOnControl
}

/** A popover whose action is running. It doesn't disable shortcuts, because the action continues without it. */
const AT_WORK = '[data-reka-popper-content-wrapper] [role="dialog"]:has(button[aria-busy="true"])'
function isDialogBoundary(element: Element): boolean {
  const role = element.getAttribute('role')
  const scope = element.getAttribute('data-shortcut-scope')
  const isDialog = role === 'dialog' || role === 'alertdialog'
  return isDialog && scope !== 'glance' && scope !== 'paneOverlay' && !element.matches(AT_WORK)
}

interface ShortcutScopeMarkers {
  /** Names of the scopes that are marked on elements around the target. The innermost one comes first. */
  markers: string[]
  inPane: boolean
  /** How many of these scopes are inside the innermost dialog. Null if there is no dialog around the target. */
  dialogBoundary: number | null
  /** Whether the target is in a text editor that has shortcuts of its own. */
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
  /** Set for terminals. Their hidden text field only receives keys, and isn't one that the user writes in. */
  treatAsNonEditable?: boolean
}

/**
 * Returns the scopes whose shortcuts work for a key press, the innermost first. In a dialog, those of the pane below it don't.
 */
export function resolveShortcutScopes(target: EventTarget | null, options: ResolveOptions = {}): string[] {
  const { extraScopes = [], treatAsNonEditable = false } = options
  if (!(target instanceof HTMLElement)) return [...extraScopes, ...IMPLICIT]
  const { markers, inPane, dialogBoundary, editorKeys } = collectShortcutScopeMarkers(target)
  const candidates = [...new Set([...markers, ...extraScopes])]
  const isCut = dialogBoundary !== null || (!inPane && areShortcutsBlockedByModal())
  const inside = dialogBoundary ?? markers.length
  // If no element has the focus, keys go to the active pane. That happens, for example, after a dialog was closed whose button is
  // gone.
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
