import { computed, type ComputedRef, type WritableComputedRef } from 'vue'
import { linkedWorktreeKey, writeCommitMessageDraft } from '@/model/git/state.ts'
import { followSent } from '@/store/app/sent-text.ts'
import { useVelmora } from '@/store/useVelmora.ts'

interface Checkout {
  projectId: string
  /** Null in the project's own folder. */
  worktreePath: string | null
}

/** The message for the next commit of a checkout: the same one wherever it is shown. */
export function useCommitMessageDraft(checkout: () => Checkout | null): {
  key: ComputedRef<string>
  message: WritableComputedRef<string>
  /** Follows the message while it is being committed; to be told at the end whether it was. */
  send: () => (isDone: boolean) => void
} {
  const { git } = useVelmora().state
  const key = computed(() => {
    const { projectId, worktreePath } = checkout() ?? { projectId: '', worktreePath: null }
    return worktreePath ? linkedWorktreeKey(projectId, worktreePath) : projectId
  })
  const read = (at: string) => git.commitMessageDrafts[at] ?? ''
  const write = (at: string, text: string) => writeCommitMessageDraft(git, at, text)
  return {
    key,
    message: computed({ get: () => read(key.value), set: text => write(key.value, text) }),
    send() {
      const at = key.value
      const settle = followSent(() => read(at))
      return isDone => write(at, settle(isDone))
    },
  }
}
