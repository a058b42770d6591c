// Stands in for the kit's list with a search everywhere (vite.config.ts resolves the name to this file).
import KitSelectMenu from '@nuxt/ui/components/SelectMenu.vue'
import { type FunctionalComponent, h } from 'vue'

const findButton = (list: Element) =>
  document.getElementById(list.querySelector('[role="listbox"]')?.getAttribute('aria-labelledby') ?? '')

/** An open list takes the focus back from everything outside, and so does a dialog: together they would never end. */
function closeBelowDialog({ currentTarget, relatedTarget }: FocusEvent): void {
  const dialog = (relatedTarget as Element | null)?.closest('[data-landing], [role="dialog"]')
  const button = findButton(currentTarget as Element)
  if (dialog && !dialog.contains(button)) button?.click()
}

/** The list of several in which the last key was an Enter. */
let confirmedIn: EventTarget | null = null
/** Such a list stays open, and the next Enter, to confirm it, would choose what stands first by then. */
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

/** As a button it would be read by its name alone; a combobox also tells what is chosen. */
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
