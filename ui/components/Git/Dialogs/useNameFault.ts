import { computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import { findNameFault } from '@/model/git/branch-names.ts'

/** What is wrong with a name is told below it: at once if no further letter can put it right, else when it is sent. */
export function useNameFault(
  name: Readonly<Ref<string>>,
  of: 'branch' | 'tag',
  isTaken: (name: string) => boolean = () => false,
): {
  fault: ComputedRef<string | undefined>
  /** Sends it unless git would refuse it. */
  sendWhole: (send: () => Promise<boolean>) => Promise<boolean>
} {
  const isSent = ref(false)
  watch(name, () => (isSent.value = false))
  function find(): string | null {
    const wanted = name.value.trim()
    const taken = isTaken(wanted) ? `There is a ${of} ${wanted} already.` : null
    return findNameFault(wanted, of) ?? taken
  }
  return {
    fault: computed(() => (isSent.value ? find() : findNameFault(`${name.value.trim()}x`, of)) ?? undefined),
    async sendWhole(send) {
      isSent.value = true
      return !find() && (await send())
    },
  }
}
