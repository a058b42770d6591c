// Stands in for the kit's list with a search everywhere (vite.config.ts resolves the name to this file).
import KitSelectMenu from '@nuxt/ui/components/SelectMenu.vue'
import { type FunctionalComponent, h } from 'vue'

/** As a button it would be read by its name alone; a combobox also tells what is chosen. */
const USelectMenu: FunctionalComponent = (_, { attrs, slots }) =>
  h(KitSelectMenu as object, { role: 'combobox', ...attrs }, slots)
USelectMenu.inheritAttrs = false
export default USelectMenu
