import { useEventListener } from '@vueuse/core'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

/** A field that comes later than this isn't what the person typed for. */
const PATIENCE_MS = 1500
const KEEPING = new Set(['Enter', 'Shift'])

/** What is typed into a pane whose text field is still to come goes into that field. */
export function usePassTypingOn(): void {
  let early = ''
  let typedAt = 0
  const isLate = (event: Event) => event.timeStamp - typedAt > PATIENCE_MS

  // Keys that do something by themselves end before this event.
  useEventListener(window, 'keypress', event => {
    const { altKey, ctrlKey, key, metaKey, target } = event
    const isNowhere = isPageLevelTarget(target) || (target as Element).matches('[data-shortcut-pane]')
    if (!isNowhere || altKey || ctrlKey || metaKey || key.length !== 1) return
    early = isLate(event) ? key : early + key
    typedAt = event.timeStamp
  })
  // Who goes on by hand begins anew there.
  const forget = () => (early = '')
  useEventListener(window, 'pointerdown', forget, { capture: true })
  useEventListener(window, 'keydown', ({ key }) => key.length > 1 && !KEEPING.has(key) && forget(), {
    capture: true,
  })
  useEventListener(window, 'focusin', event => {
    const { target } = event
    if (!early || !isEditableElement(target) || !(target as Element).closest('[data-shortcut-pane]')) return
    const text = isLate(event) ? '' : early
    forget()
    // Editors place their cursor when they hear of the keyboard. No key comes before this.
    if (text) queueMicrotask(() => document.execCommand('insertText', false, text))
  })
}
