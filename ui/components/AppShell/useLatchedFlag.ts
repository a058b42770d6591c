import { readonly, type Ref, ref, watch } from 'vue'

/** True from the first time that the source is: for what is built when it is first shown and kept from then on. */
export function useLatchedFlag(source: () => boolean): Readonly<Ref<boolean>> {
  const flag = ref(false)
  watch(source, now => (flag.value ||= now), { immediate: true, flush: 'sync' })
  return readonly(flag)
}
