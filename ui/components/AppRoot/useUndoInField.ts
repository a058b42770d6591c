import { useEventListener } from '@vueuse/core'

/** The browser takes back what was typed last in the whole page. In another field than the person's nobody would see it go. */
export function useUndoInField(): void {
  useEventListener(
    window,
    'beforeinput',
    event => {
      const isStep = event.inputType === 'historyUndo' || event.inputType === 'historyRedo'
      if (isStep && !(event.target as Node).contains(document.activeElement)) event.preventDefault()
    },
    { capture: true },
  )
}
