// Replaces the UI library's tooltip (vite.config.ts resolves the name to this file).
import KitTooltip from '@nuxt/ui/components/Tooltip.vue'
import { camelize } from 'vue'
import { makeLate } from './late-float.ts'

const ownProps = (KitTooltip as unknown as { props: object }).props

/** Whether a closing dialog or menu has returned the focus. The person has just used the button, so it needs no tooltip. */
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
    // Marks the button for the UI library, which thus notices when the pointer moves from one button with a tooltip to another.
    'data-grace-area-trigger': '',
  },
})
