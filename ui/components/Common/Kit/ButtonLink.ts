// Stands in for the link in each button of the kit (vite.config.ts resolves the name to this file).
import KitLink from '@nuxt/ui/components/Link.vue'
import { type FunctionalComponent, h } from 'vue'

const ownProps = (KitLink as unknown as { props: object }).props

/** Most buttons lead nowhere, so nothing has to find out whether the page they lead to is open. */
const ButtonLink: FunctionalComponent<Record<string, unknown>> = (_, { attrs, slots }) => {
  if (attrs.to || attrs.href) return h(KitLink, attrs, slots)
  const forTheButton = Object.fromEntries(Object.entries(attrs).filter(([name]) => !(name in ownProps)))
  const { as = 'button', type = 'button', disabled, active = false } = attrs
  // Alone, so that it is what its component is known by.
  return slots.default?.({ ...forTheButton, as, type, disabled, active })[0]
}
ButtonLink.inheritAttrs = false
export default ButtonLink
