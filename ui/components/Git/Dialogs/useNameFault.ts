import { computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import { findNameFault } from '@/model/git/branch-names.ts'

/**
 * Validates the name of a branch or tag. Faults that further typing can't repair are shown at once, others when the name is
 * submitted.
 */
export function useNameFault(
  name: Readonly<Ref<string>>,
  of: 'branch' | 'tag',
  isTaken: (name: string) => boolean = () => false,
): {
  fault: ComputedRef<string | undefined>
  /** Calls `send` if the name is valid. Otherwise shows what is wrong. */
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
