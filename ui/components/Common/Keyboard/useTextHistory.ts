import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, ref, watch } from 'vue'

/**
 * The browser takes back what was typed in a field, and mixes it up with what the program has written there since. So that is
 * written as if it were typed while the person is in the field; else the field begins anew. Gives the field's key.
 */
export function useTextHistory(
  find: () => HTMLTextAreaElement | HTMLInputElement | undefined,
  text: () => string,
  /** Where the text belongs: another place has another history. */
  place: () => string,
): Readonly<Ref<string>> {
  const key = ref(place())
  let count = 0
  let put: string | null = null
  /** What stood in the field before it began anew. */
  let former: string | null = null
  const beginAnew = () => (key.value = `${place()}#${++count}`)
  watch([place, text], ([, now], [before]) => {
    const field = find()
    if (!field || field.value === now) return
    if (document.activeElement !== field || place() !== before) {
      const hadKeyboard = document.activeElement === field
      former = place() === before ? field.value : null
      put = now
      beginAnew()
      if (hadKeyboard) void nextTick(() => find()?.focus({ preventScroll: true }))
      return
    }
    write(field, now)
    put = now
    former = null
  })
  function write(field: HTMLTextAreaElement | HTMLInputElement, now: string): void {
    field.select()
    document.execCommand(now ? 'insertText' : 'delete', false, now)
  }
  useEventListener(
    document,
    'keydown',
    event => {
      const { altKey, ctrlKey, key: pressed, metaKey, shiftKey, target } = event
      const field = find()
      if (former === null || !field || target !== field || text() !== put) return
      if (pressed.toLowerCase() !== 'z' || altKey || shiftKey || !(ctrlKey || metaKey)) return
      event.preventDefault()
      write(field, former)
      former = null
    },
    { capture: true },
  )
  // The browser marks what comes back, and the next letter would wipe it out.
  useEventListener(
    document,
    'input',
    ({ inputType, target }) => {
      const field = find()
      if (target !== field || !field || inputType !== 'historyUndo' || text() !== put) return
      queueMicrotask(() => field.setSelectionRange(field.value.length, field.value.length))
    },
    { capture: true },
  )
  return key
}
