import { readonly, type Ref, ref, watch } from 'vue'

/** Returns a flag that stays true once the source was true. Used for components that are kept after they were first shown. */
export function useLatchedFlag(source: () => boolean): Readonly<Ref<boolean>> {
  const flag = ref(false)
  watch(source, now => (flag.value ||= now), { immediate: true, flush: 'sync' })
  return readonly(flag)
}
