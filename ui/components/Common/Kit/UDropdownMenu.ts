// Replaces the UI library's dropdown menu (vite.config.ts resolves the name to this file).
import { kitFrom, makeLate } from './late-float.ts'

const kit = kitFrom(() => import('@nuxt/ui/components/DropdownMenu.vue'))

export default makeLate('UDropdownMenu', kit, {
  isForTheKit: name => name !== 'class',
  // ArrowUp on the first entry goes to the last one.
  content: { loop: true },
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
