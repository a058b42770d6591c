import type { GitOperation } from '@shared/contract/git.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, watch } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { describeGitOperation, isEndedByCommit } from '@/model/git/operation-texts.ts'

/** Each folder's message as it was when a merge began. Stored, so that it outlives the pane and the window. */
const begunBefore = useLocalStorage<Record<string, { merge: string; text: string }>>(
  'velmora:messages-before-merges',
  {},
  { flush: 'sync', listenToStorageChanges: false },
)

/** Each folder's restored message of an undone merge commit, until that merge ends. */
const givenBack = useLocalStorage<Record<string, string>>(
  'velmora:messages-of-undone-merges',
  {},
  {
    flush: 'sync',
    listenToStorageChanges: false,
  },
)
export const noteGivenBack = (cwd: string, text: string): void => void (givenBack.value[cwd] = text)

/**
 * Whether the message belongs to the current merge. A message that was begun before the merge is for another commit, and stays.
 */
export function useMergeMessage(
  message: Ref<string>,
  cwd: () => string,
  operation: () => GitOperation | null | undefined,
): ComputedRef<boolean> {
  /** Undefined until the repository is read. */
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
    // `operation()` is undefined until the repository is read, so the watcher compares with null.
    [cwd, () => operation() === null] as const,
    ([folder, isOver]) => {
      const text = givenBack.value[folder]
      if (!isOver || text === undefined) return
      delete givenBack.value[folder]
      // The merge was aborted: its message must not name the next commit.
      if (message.value === text || message.value.startsWith(`${text}\n`))
        message.value = withoutSent(message.value, text)
    },
    { immediate: true },
  )
  return computed(() => !!merge.value && message.value.trim() !== begunBefore.value[cwd()]?.text)
}
