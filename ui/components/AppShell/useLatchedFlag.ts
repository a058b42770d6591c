import { readonly, type Ref, ref, watch } from 'vue'

/** True once the source was true. Used for components that are mounted when first shown, and then stay. */
export function useLatchedFlag(source: () => boolean): Readonly<Ref<boolean>> {
  const flag = ref(false)
  watch(source, now => (flag.value ||= now), { immediate: true, flush: 'sync' })
  return readonly(flag)
}
