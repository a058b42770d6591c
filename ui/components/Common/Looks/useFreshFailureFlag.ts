import { readonly, type Ref, ref, watch } from 'vue'

/** True for a failure that occurred while its place was visible. Older failures aren't announced to screen readers. */
export function useFreshFailureFlag(hasFailed: () => boolean, isLive: () => boolean): Readonly<Ref<boolean>> {
  const isFresh = ref(false)
  watch([hasFailed, isLive], ([failed, live], [failedBefore, wasLive]) => {
    if (!failed) isFresh.value = false
    else if (!failedBefore) isFresh.value = live || wasLive
  })
  return readonly(isFresh)
}
