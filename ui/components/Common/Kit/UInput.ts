// Replaces the UI library's text field (vite.config.ts resolves the name to this file).
import KitInput from '@nuxt/ui/components/Input.vue'
import { defineComponent, h, onMounted, ref } from 'vue'

/**
 * Text field that takes the focus at once if it has `autofocus`. The UI library sets the focus a moment later, when the person
 * may be typing elsewhere. While a dialog opens, the dialog sets the focus.
 */
export default defineComponent({
  name: 'UInput',
  inheritAttrs: false,
  setup(_, { attrs, expose, slots }) {
    const field = ref<{ inputRef: HTMLInputElement | null } | null>(null)
    const input = () => field.value?.inputRef ?? null
    expose({
      get inputRef() {
        return input()
      },
    })
    const isFirst = attrs.autofocus === '' || attrs.autofocus === true
    onMounted(() => {
      const layer = input()?.closest('[data-dismissable-layer]')
      const isOpening = layer && !layer.contains(document.activeElement)
      if (isFirst && !isOpening) input()?.focus()
    })
    const mark = isFirst ? { 'data-autofocus': '' } : {}
    return () => h(KitInput as object, { ...attrs, ...mark, ref: field }, slots)
  },
})
