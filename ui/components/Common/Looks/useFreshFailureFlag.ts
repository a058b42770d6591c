import { readonly, type Ref, ref, watch } from 'vue'

/** Whether something failed before the person's eyes: only that is read out, not what had failed before. */
export function useFreshFailureFlag(hasFailed: () => boolean, isLive: () => boolean): Readonly<Ref<boolean>> {
  const isFresh = ref(false)
  watch([hasFailed, isLive], ([failed, live], [failedBefore, wasLive]) => {
    if (!failed) isFresh.value = false
    else if (!failedBefore) isFresh.value = live || wasLive
  })
  return readonly(isFresh)
}
