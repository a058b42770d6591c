import { useEventListener } from '@vueuse/core'

/** The browser takes back the last change of the whole page, be it in another field than the person is in: that one stays. */
export function useUndoInField(): void {
  useEventListener(
    window,
    'beforeinput',
    event => {
      const { inputType, target } = event as InputEvent
      const { activeElement } = document
      if (!inputType.startsWith('history') || !(target instanceof Element) || !activeElement) return
      if (target.contains(activeElement) || activeElement.contains(target)) return
      event.preventDefault()
      // An editor would do it by itself.
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
