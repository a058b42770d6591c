// Stands in for the kit's menu of a button everywhere (vite.config.ts resolves the name to this file).
import KitDropdownMenu from '@nuxt/ui/components/DropdownMenu.vue'
import { makeLate } from './late-float.ts'

export default makeLate('UDropdownMenu', KitDropdownMenu, {
  isForTheKit: name => name !== 'class',
  wakes: ['pointermove', 'pointerdown', 'focusin', 'click'],
  hears: ['keydown'],
  says: {
    id: undefined,
    'aria-haspopup': 'menu',
    'aria-expanded': false,
    'aria-controls': undefined,
    'data-state': 'closed',
    'data-disabled': undefined,
    disabled: undefined,
  },
})
