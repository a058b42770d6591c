// Replaces the UI library's toast (vite.config.ts resolves the name to this file).
import KitToast from '@nuxt/ui/components/Toast.vue'
import { computed, defineComponent, h, mergeProps, shallowRef, useId } from 'vue'
import { useToastPlace } from './toast-places.ts'

/**
 * A toast that Escape closes only if it has the focus. The UI library would close one on every Escape, and with it a button such
 * as "Undo".
 */
export default defineComponent({
  name: 'UToast',
  inheritAttrs: false,
  // Only the details of an error show it. As an attribute, it would end up in the document.
  props: { transcript: String },
  emits: ['update:open'],
  setup(_, { attrs, emit, expose }) {
    const toast = shallowRef<{ height: number } | null>(null)
    const id = useId()
    const start = useToastPlace(() => document.querySelector<HTMLElement>(`[data-message="${id}"]`))
    let isForOthers = false
    const own = {
      ref: toast,
      'data-message': id,
      onEscapeKeyDown() {
        isForOthers = !document.activeElement?.closest(`[data-message="${id}"]`)
        // The UI library emits `update:open` right after this event. Reset the flag only after that.
        queueMicrotask(() => (isForOthers = false))
      },
      'onUpdate:open': (open: boolean) => isForOthers || emit('update:open', open),
    }
    expose({ height: computed(() => toast.value?.height ?? 0) })
    return () => h(KitToast as object, mergeProps(attrs, own, { style: { '--offset': start.value } }))
  },
})
