// Replaces the UI library's box for notices (vite.config.ts resolves the name to this file).
import KitAlert from '@nuxt/ui/components/Alert.vue'
import { type FunctionalComponent, h } from 'vue'

/** Screen readers read an error as soon as it appears. Without the role, people who don't see the box would wait for a result. */
const UAlert: FunctionalComponent = (_, { attrs, slots }) =>
  h(KitAlert as object, { role: attrs.color === 'error' ? 'alert' : undefined, ...attrs }, slots)
UAlert.inheritAttrs = false
export default UAlert
