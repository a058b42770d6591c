// Stands in for the kit's message in its toaster (vite.config.ts resolves the name to this file).
import KitToast from '@nuxt/ui/components/Toast.vue'
import { computed, defineComponent, h, mergeProps, shallowRef, useId } from 'vue'
import { useToastPlace } from './toast-places.ts'

/**
 * The kit takes every Escape for the messages, too, and with them goes what they offer, such as the way back from something
 * deleted. Here it closes the one that has the keyboard.
 */
export default defineComponent({
  name: 'UToast',
  inheritAttrs: false,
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
        // The kit closes it before that.
        queueMicrotask(() => (isForOthers = false))
      },
      'onUpdate:open': (open: boolean) => isForOthers || emit('update:open', open),
    }
    expose({ height: computed(() => toast.value?.height ?? 0) })
    return () => h(KitToast as object, mergeProps(attrs, own, { style: { '--offset': start.value } }))
  },
})
