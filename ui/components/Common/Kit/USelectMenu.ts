// Stands in for the kit's list with a search everywhere (vite.config.ts resolves the name to this file).
import KitSelectMenu from '@nuxt/ui/components/SelectMenu.vue'
import { type FunctionalComponent, h } from 'vue'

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
  const button = list.querySelector('[role="listbox"]')?.getAttribute('aria-labelledby')
  if (!event.repeat && button) document.getElementById(button)?.click()
}

/** As a button it would be read by its name alone; a combobox also tells what is chosen. */
const USelectMenu: FunctionalComponent = (_, { attrs, slots }) => {
  const { content, multiple } = attrs
  const isOfSeveral = multiple === '' || multiple === true
  const heard = isOfSeveral && { content: { ...(content as object), onKeydownCapture: closeBySecondEnter } }
  return h(KitSelectMenu as object, { role: 'combobox', ...attrs, ...heard }, slots)
}
USelectMenu.inheritAttrs = false
export default USelectMenu
