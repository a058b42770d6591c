// Replaces the link component inside the UI library's buttons (vite.config.ts resolves the name to this file).
import KitLink from '@nuxt/ui/components/Link.vue'
import { type FunctionalComponent, h } from 'vue'

const ownProps = (KitLink as unknown as { props: object }).props

/** Most buttons have no link. For these, skip the UI library's check whether the link leads to the current page. */
const ButtonLink: FunctionalComponent<Record<string, unknown>> = (_, { attrs, slots }) => {
  if (attrs.to || attrs.href) return h(KitLink, attrs, slots)
  const forTheButton = Object.fromEntries(Object.entries(attrs).filter(([name]) => !(name in ownProps)))
  const { as = 'button', type = 'button', disabled, active = false } = attrs
  // Return a single root element, as the component's element must be the button itself.
  return slots.default?.({ ...forTheButton, as, type, disabled, active })[0]
}
ButtonLink.inheritAttrs = false
export default ButtonLink
