import type { GitOperation } from '@shared/contract/git.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, watch } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { describeGitOperation, isEndedByCommit } from '@/model/git/operation-texts.ts'

/** Text that was in each folder's message field when a merge began. Stored, because the window may be closed during the merge. */
const begunBefore = useLocalStorage<Record<string, { merge: string; text: string }>>(
  'velmora:messages-before-merges',
  {},
  { flush: 'sync', listenToStorageChanges: false },
)

/** Message of each folder's undone merge commit, which was put back into the field. Kept until the merge ends. */
const givenBack = useLocalStorage<Record<string, string>>(
  'velmora:messages-of-undone-merges',
  {},
  {
    flush: 'sync',
    listenToStorageChanges: false,
  },
)
export const noteGivenBack = (cwd: string, text: string): void => void (givenBack.value[cwd] = text)

/** Returns whether the message is for the current merge. A text that was begun before the merge is for another commit. */
export function useMergeMessage(
  message: Ref<string>,
  cwd: () => string,
  operation: () => GitOperation | null | undefined,
): ComputedRef<boolean> {
  /** Describes the current merge. Undefined until the repository is read. */
  const merge = computed(() => {
    const now = operation()
    return now && (isEndedByCommit(now) ? describeGitOperation(now) : null)
  })
  watch(
    [cwd, merge] as const,
    ([folder, now]) => {
      if (now === null) delete begunBefore.value[folder]
      else if (now !== undefined && begunBefore.value[folder]?.merge !== now)
        begunBefore.value[folder] = { merge: now, text: message.value.trim() }
    },
    { immediate: true },
  )
  watch(
    // `operation()` is null if nothing is under way, and undefined until the repository is read.
    [cwd, () => operation() === null] as const,
    ([folder, isOver]) => {
      const text = givenBack.value[folder]
      if (!isOver || text === undefined) return
      delete givenBack.value[folder]
      // The merge has ended without its commit, so its message must not be used for the next one.
      if (message.value === text || message.value.startsWith(`${text}\n`))
        message.value = withoutSent(message.value, text)
    },
    { immediate: true },
  )
  return computed(() => !!merge.value && message.value.trim() !== begunBefore.value[cwd()]?.text)
}
