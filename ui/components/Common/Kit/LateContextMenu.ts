import { kitFrom, makeLate } from './late-float.ts'

const kit = kitFrom(() => import('@nuxt/ui/components/ContextMenu.vue'))

export default makeLate('LateContextMenu', kit, {
  isForTheKit: name => name !== 'class',
  content: { loop: true },
  wakes: ['pointerdown', 'focusin', 'contextmenu'],
  hears: ['pointermove', 'pointerup', 'pointercancel'],
  says: { 'data-state': 'closed', 'data-disabled': undefined },
})
