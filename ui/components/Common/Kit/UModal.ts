// Stands in for the kit's dialog everywhere (vite.config.ts resolves the name to this file).
import KitModal from '@nuxt/ui/components/Modal.vue'
import { defineComponent, h, mergeProps } from 'vue'

type Field = HTMLInputElement | HTMLTextAreaElement
/** What is written elsewhere in a dialog only searches. */
const FIELDS = ':is(form input, textarea)'

/** A click beside a dialog is easily a slip: it closes none in which something was written. */
export default defineComponent({
  name: 'UModal',
  inheritAttrs: false,
  setup(_, { attrs, slots }) {
    /** What the fields held before somebody wrote in them. */
    const originals = new Map<Field, string>()
    const hasWords = () =>
      [...originals].some(([field, original]) => field.isConnected && field.value !== original)
    const content = {
      onBeforeinput({ target }: Event) {
        const field = target as Field
        if (field.matches(FIELDS) && !originals.has(field)) originals.set(field, field.value)
      },
      onPointerDownOutside(event: CustomEvent<{ originalEvent: PointerEvent }>) {
        if (!hasWords()) return
        event.preventDefault()
        // The keyboard stays in the field, too. By touch that is told only after it was lifted.
        if (event.detail.originalEvent.pointerType !== 'touch')
          addEventListener('mousedown', press => press.preventDefault(), { capture: true, once: true })
      },
    }
    return () =>
      h(
        KitModal as object,
        { ...attrs, content: mergeProps(content, { ...(attrs.content as object) }) },
        slots,
      )
  },
})
