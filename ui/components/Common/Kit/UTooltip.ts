// Stands in for the kit's tooltip everywhere (vite.config.ts resolves the name to this file).
import KitTooltip from '@nuxt/ui/components/Tooltip.vue'
import { camelize } from 'vue'
import { makeLate } from './late-float.ts'

const ownProps = (KitTooltip as unknown as { props: object }).props

/** Words that stand on the button and can be read there. */
function repeatsButton({ kbds, text }: Record<string, unknown>, button: HTMLElement): boolean {
  if ((kbds as string[] | undefined)?.length || button.textContent.trim() !== text) return false
  return ![button, ...button.querySelectorAll('*')].some(part => part.scrollWidth > part.clientWidth)
}
/** A tip that came with the keyboard isn't what Escape is meant for, but the dialog under it. */
function passEscapeOn(event: KeyboardEvent): void {
  const under = [...document.querySelectorAll('[data-dismissable-layer]')]
    .filter(layer => !layer.matches('[role="tooltip"]') && !layer.querySelector('[role="tooltip"]'))
    .at(-1)
  if (!under || event.defaultPrevented) return
  const again = new KeyboardEvent('keydown', {
    key: 'Escape',
    code: 'Escape',
    bubbles: true,
    cancelable: true,
  })
  // The tip has gone by then.
  setTimeout(() => under.dispatchEvent(again), 20)
}

export default makeLate('UTooltip', KitTooltip, {
  content: { onEscapeKeyDown: passEscapeOn },
  isNeedless: repeatsButton,
  isForTheKit: name => name !== 'class' && (camelize(name) in ownProps || name === 'onUpdate:open'),
  wakes: ['pointermove', 'pointerdown', 'focus'],
  hears: ['pointerleave', 'blur', 'click'],
  says: {
    'aria-describedby': undefined,
    // By this the kit sees that the pointer has gone on to another one.
    'data-grace-area-trigger': '',
  },
})
