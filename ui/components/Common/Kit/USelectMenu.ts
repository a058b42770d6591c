// Replaces the UI library's select menu with search (vite.config.ts resolves the name to this file).
import KitSelectMenu from '@nuxt/ui/components/SelectMenu.vue'
import { type FunctionalComponent, h } from 'vue'

const findButton = (list: Element) =>
  document.getElementById(list.querySelector('[role="listbox"]')?.getAttribute('aria-labelledby') ?? '')

/** Closes the list when a dialog opens. Both would take the focus back from each other forever. */
function closeBelowDialog({ currentTarget, relatedTarget }: FocusEvent): void {
  const dialog = (relatedTarget as Element | null)?.closest('[data-landing], [role="dialog"]')
  const button = findButton(currentTarget as Element)
  if (dialog && !dialog.contains(button)) button?.click()
}

/** The multi-select list in which the last key was Enter. */
let confirmedIn: EventTarget | null = null
/** A multi-select list stays open after Enter. A second Enter closes it, instead of choosing the row that is first by then. */
function closeBySecondEnter(event: KeyboardEvent): void {
  const list = event.currentTarget as Element
  const isEnter = event.key === 'Enter' && !event.isComposing
  const isSecond = isEnter && confirmedIn === list
  confirmedIn = isEnter ? list : null
  if (!isSecond) return
  event.preventDefault()
  event.stopPropagation()
  if (!event.repeat) findButton(list)?.click()
}

/** As a combobox, the button's current choice is read by screen readers, not only its name. */
const USelectMenu: FunctionalComponent = (_, { attrs, slots }) => {
  const isOfSeveral = attrs.multiple === '' || attrs.multiple === true
  const content = {
    ...(attrs.content as object),
    onFocusout: closeBelowDialog,
    ...(isOfSeveral && { onKeydownCapture: closeBySecondEnter }),
  }
  return h(KitSelectMenu as object, { role: 'combobox', ...attrs, content }, slots)
}
USelectMenu.inheritAttrs = false
export default USelectMenu
