import KitContextMenu from '@nuxt/ui/components/ContextMenu.vue'
import { makeLate } from './late-float.ts'

export default makeLate('LateContextMenu', KitContextMenu, {
  isForTheKit: name => name !== 'class',
  wakes: ['pointerdown', 'focusin', 'contextmenu'],
  hears: ['pointermove', 'pointerup', 'pointercancel'],
  says: { 'data-state': 'closed', 'data-disabled': undefined },
})
