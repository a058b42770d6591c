import { nextTick, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'
import { isInPane, noteAsking } from './pane-keyboard.ts'
import { isEditableElement } from './scope-resolution.ts'

// What somebody opens may need a moment until its field stands. Until then the keyboard is in a field of its own, which nobody sees:
// the browser writes there as anywhere, and what it holds goes along to the first field of what was opened.

const PATIENCE_MS = 2000
/** They give the keyboard on as they close. */
const LAYERS = '[data-dismissable-layer], [role="dialog"]'
let field: HTMLTextAreaElement | null = null
let origin: Element | null = null
let isOpened: ((holder: Element) => boolean) | null = null
let timer: ReturnType<typeof setTimeout> | undefined

/** For what has no field at first. */
export function takeLanded(): string {
  const text = field?.value ?? ''
  if (field) field.value = ''
  isOpened = null
  clearTimeout(timer)
  return text
}
function leave(): void {
  takeLanded()
  if (document.activeElement === field) field?.blur()
}
function makeField(): HTMLTextAreaElement {
  const made = document.createElement('textarea')
  made.className = 'sr-only'
  made.dataset.landing = ''
  made.ariaLabel = 'Opening'
  made.tabIndex = -1
  // A dialog gives the keyboard back to what had it as it opened.
  made.addEventListener('focus', () => isOpened || (origin as HTMLElement | null)?.focus())
  document.addEventListener('focusin', ({ target }) => {
    if (target === made || !isOpened || !isEditableElement(target)) return
    const isMeant = isOpened(target as Element)
    const text = takeLanded()
    // Editors have their caret by then.
    if (!isMeant || !text) return
    // A terminal takes no words while it believes that a key is down.
    target!.dispatchEvent(new KeyboardEvent('keyup', { key: 'Shift' }))
    queueMicrotask(() => document.execCommand('insertText', false, text))
  })
  document.body.append(made)
  return made
}
/** Takes the keyboard until a field has it for which `contains` is true. `text` was written already. */
export function land(contains: (holder: Element) => boolean, text = ''): void {
  field ??= makeField()
  const before = takeLanded()
  if (document.activeElement !== field) origin = document.activeElement
  isOpened = contains
  field.value = before + text
  field.focus({ preventScroll: true })
  timer = setTimeout(leave, PATIENCE_MS)
}
export const landInDialog = (text = ''): void =>
  land(holder => holder.closest('[role="dialog"], [role="alertdialog"]') !== null, text)

/** For panes that were asked to take the keyboard, and aren't there to do so. */
export function useLanding(): void {
  const { state, visiblePaneIds } = useVelmora()
  watch(() => state.paneFocusRequest, noteAsking, { flush: 'sync' })
  watch(
    () => state.paneFocusRequest,
    async request => {
      // Whoever is there has it by then, before the next key can be heard.
      for (let tick = 0; tick < 3; tick++) await nextTick()
      if (!request || request !== state.paneFocusRequest || !visiblePaneIds.value.has(request.paneId)) return
      const isThere = (holder: Element | null) => isInPane(holder, request.paneId)
      if (!isThere(document.activeElement) && !document.activeElement?.closest(LAYERS)) land(isThere)
    },
    { flush: 'post' },
  )
}
