// Stands in for the kit's tooltip everywhere (vite.config.ts resolves the name to this file).
import KitTooltip from '@nuxt/ui/components/Tooltip.vue'
import { camelize } from 'vue'
import { makeLate } from './late-float.ts'

const ownProps = (KitTooltip as unknown as { props: object }).props

/** A dialog or menu that closes gives the keyboard back to its button: who comes from there knows what that does. */
function isReturn(event: Event): boolean {
  if (event.type !== 'focus') return false
  const from = (event as FocusEvent).relatedTarget as Element | null
  const layer = from?.closest('[data-dismissable-layer]')
  return !from || (!!layer && !layer.contains(event.target as Element))
}

export default makeLate('UTooltip', KitTooltip, {
  isForTheKit: name => name !== 'class' && (camelize(name) in ownProps || name === 'onUpdate:open'),
  wakes: ['pointermove', 'pointerdown', 'focus'],
  ignores: isReturn,
  hears: ['pointerleave', 'blur', 'click'],
  says: {
    'aria-describedby': undefined,
    // By this the kit sees that the pointer has gone on to another one.
    'data-grace-area-trigger': '',
  },
})
