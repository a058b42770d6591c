import KitPopover from '@nuxt/ui/components/Popover.vue'
import { h, type FunctionalComponent } from 'vue'
import { makeLate } from './late-float.ts'

const KitHoverCard: FunctionalComponent = (_, { attrs, slots }) =>
  h(KitPopover, { ...attrs, mode: 'hover' }, slots)

export default makeLate('LateHoverCard', KitHoverCard, {
  isForTheKit: name => name !== 'class',
  wakes: ['pointerenter'],
  hears: ['pointerleave', 'pointerup'],
  says: { 'data-state': 'closed', 'data-grace-area-trigger': '' },
})
