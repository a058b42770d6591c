// Stands in for the kit's text field everywhere (vite.config.ts resolves the name to this file).
import KitInput from '@nuxt/ui/components/Input.vue'
import { defineComponent, h, onMounted, ref } from 'vue'

/**
 * With "autofocus" the kit gives it the keyboard a moment after it has come, when who has asked for it by a press has begun to
 * write: here it has it at once. A dialog that is only opening does so by itself.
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
