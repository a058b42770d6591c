import type { GitOperation } from '@shared/contract/git.ts'
import { computed, type ComputedRef, type Ref, watch } from 'vue'
import { describeGitOperation, isEndedByCommit } from '@/model/git/operation-texts.ts'

/** What stood in the field as a merge began, also while its pane is away. */
const begunBefore = new Map<string, string>()

/** Whether the message is that of the merge: one that was begun before is for another commit, and stays. */
export function useMergeMessage(
  message: Ref<string>,
  cwd: () => string,
  operation: () => GitOperation | null | undefined,
): ComputedRef<boolean> {
  const merge = computed(() => {
    const now = operation()
    return now && isEndedByCommit(now) ? `${cwd()}\n${describeGitOperation(now)}` : null
  })
  watch(
    merge,
    (now, before) => {
      if (before) begunBefore.delete(before)
      if (now && !begunBefore.has(now)) begunBefore.set(now, message.value.trim())
    },
    { immediate: true },
  )
  return computed(() => !!merge.value && message.value.trim() !== begunBefore.get(merge.value))
}
