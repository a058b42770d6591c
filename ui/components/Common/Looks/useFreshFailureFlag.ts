import { readonly, type Ref, ref, watch } from 'vue'

/** Whether something failed while it was visible. Only such failures are announced to screen readers, not older ones. */
export function useFreshFailureFlag(hasFailed: () => boolean, isLive: () => boolean): Readonly<Ref<boolean>> {
  const isFresh = ref(false)
  watch([hasFailed, isLive], ([failed, live], [failedBefore, wasLive]) => {
    if (!failed) isFresh.value = false
    else if (!failedBefore) isFresh.value = live || wasLive
  })
  return readonly(isFresh)
}
