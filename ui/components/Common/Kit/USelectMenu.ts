// Replaces the UI library's select menu with search (vite.config.ts resolves the name to this file).
import KitSelectMenu from '@nuxt/ui/components/SelectMenu.vue'
import { type FunctionalComponent, h } from 'vue'

const findButton = (list: Element) =>
  document.getElementById(list.querySelector('[role="listbox"]')?.getAttribute('aria-labelledby') ?? '')

/** Closes the list when a dialog opens. If both were open, each would take the focus back from the other forever. */
function closeBelowDialog({ currentTarget, relatedTarget }: FocusEvent): void {
  const dialog = (relatedTarget as Element | null)?.closest('[data-landing], [role="dialog"]')
  const button = findButton(currentTarget as Element)
  if (dialog && !dialog.contains(button)) button?.click()
}

/** The list in which Enter was the last key. Only for lists in which several entries can be chosen. */
let confirmedIn: EventTarget | null = null
/**
 * After Enter, a list in which several entries can be chosen stays open. A second Enter closes it. Otherwise that would choose
 * the entry that is at the top by then.
 */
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

/** With the role "combobox", screen readers read the current choice and not only the button's name. */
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
