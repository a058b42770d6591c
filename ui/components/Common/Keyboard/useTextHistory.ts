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
  const beginAnew = () => (key.value = `${place()}#${++count}`)
  watch([place, text], ([, now], [before]) => {
    const field = find()
    if (!field || field.value === now) return
    if (document.activeElement !== field || place() !== before) {
      const hadKeyboard = document.activeElement === field
      beginAnew()
      if (hadKeyboard) void nextTick(() => find()?.focus({ preventScroll: true }))
      return
    }
    field.select()
    document.execCommand(now ? 'insertText' : 'delete', false, now)
    put = now
  })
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
