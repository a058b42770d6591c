import { useEventListener } from '@vueuse/core'
import { type Ref, watch } from 'vue'
import { isEditableElement, isPageLevelTarget } from '@/commands/shortcuts/scope-resolution.ts'

/** A field that comes later than this isn't what the person typed for. */
const PATIENCE_MS = 1500
/** A pane may give the keyboard to one of its fields, and at once to another. */
const SETTLE_MS = 30
const KEEPING = new Set(['Enter', 'Shift'])
const RAIL = '[data-shortcut-scope="aiRailPane"]'

/** What is typed into a pane, or for the assistant, whose text field is still to come goes into that field. */
export function usePassTypingOn(assistantAwaited: Readonly<Ref<boolean>>): void {
  let early = ''
  let typedAt = 0
  let settling: ReturnType<typeof setTimeout> | undefined
  const isInField = () =>
    isEditableElement(document.activeElement) &&
    !!document.activeElement!.closest(`[data-shortcut-pane], ${RAIL}`)
  const isLate = () => performance.now() - typedAt > PATIENCE_MS
  const forget = () => (early = '')
  function give(): void {
    if (!early || !isInField()) return
    const text = isLate() ? '' : early
    forget()
    if (text) document.execCommand('insertText', false, text)
  }

  // The field behind would take the beginning.
  watch(
    assistantAwaited,
    isAwaited => {
      const { activeElement } = document
      if (isAwaited && activeElement instanceof HTMLElement && !activeElement.closest(RAIL))
        activeElement.blur()
    },
    { flush: 'sync' },
  )
  // Keys that do something by themselves end before this event.
  useEventListener(window, 'keypress', event => {
    const { altKey, ctrlKey, key, metaKey, target } = event
    const isNowhere =
      isPageLevelTarget(target) || (target as Element).matches('[data-shortcut-pane], [role="treeitem"]')
    if (!isNowhere || altKey || ctrlKey || metaKey || key.length !== 1) return
    early = isLate() ? key : early + key
    typedAt = performance.now()
  })
  useEventListener(window, 'focusin', () => {
    clearTimeout(settling)
    if (early) settling = setTimeout(give, SETTLE_MS)
  })
  const options = { capture: true }
  // Who goes on by hand begins anew there.
  useEventListener(window, 'pointerdown', forget, options)
  useEventListener(
    window,
    'keydown',
    ({ key }) => {
      if (isInField()) give()
      else if (key.length > 1 && !KEEPING.has(key)) forget()
    },
    options,
  )
}
