import type { GitOperation } from '@shared/contract/git.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, watch } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { describeGitOperation, isEndedByCommit } from '@/model/git/operation-texts.ts'

/** What stood in the field of a folder as its merge began, also while the pane is away, or the window. */
const begunBefore = useLocalStorage<Record<string, { merge: string; text: string }>>(
  'velmora:messages-before-merges',
  {},
  { flush: 'sync', listenToStorageChanges: false },
)

/** The message of a merge that was undone and is under way again, for as long. */
const givenBack = useLocalStorage<Record<string, string>>(
  'velmora:messages-of-undone-merges',
  {},
  {
    flush: 'sync',
    listenToStorageChanges: false,
  },
)
export const noteGivenBack = (cwd: string, text: string): void => void (givenBack.value[cwd] = text)

/** Whether the message is that of the merge: one that was begun before is for another commit, and stays. */
export function useMergeMessage(
  message: Ref<string>,
  cwd: () => string,
  operation: () => GitOperation | null | undefined,
): ComputedRef<boolean> {
  /** Undefined before the repository is read. */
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
    // Before the repository is read nobody knows.
    [cwd, () => operation() === null] as const,
    ([folder, isOver]) => {
      const text = givenBack.value[folder]
      if (!isOver || text === undefined) return
      delete givenBack.value[folder]
      // It would name the next commit, which is no merge.
      if (message.value === text || message.value.startsWith(`${text}\n`))
        message.value = withoutSent(message.value, text)
    },
    { immediate: true },
  )
  return computed(() => !!merge.value && message.value.trim() !== begunBefore.value[cwd()]?.text)
}
