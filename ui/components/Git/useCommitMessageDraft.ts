import { computed, type ComputedRef, shallowReactive, type WritableComputedRef } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { linkedWorktreeKey, writeCommitMessageDraft } from '@/model/git/state.ts'
import { followSent } from '@/store/app/sent-text.ts'
import { useVelmora } from '@/store/useVelmora.ts'

interface Checkout {
  projectId: string
  /** Null in the project's own folder. */
  worktreePath: string | null
}

/** What is being committed, by the place of its draft. It stays in that until git has taken it, but nobody writes there any more. */
const sending = shallowReactive(new Map<string, string>())

/** The message for the next commit of a checkout: the same one wherever it is shown. */
export function useCommitMessageDraft(checkout: () => Checkout | null): {
  key: ComputedRef<string>
  message: WritableComputedRef<string>
  /** Empties the field for the next message while this one is being committed; to be told at the end whether it was. */
  send: () => (isDone: boolean) => void
} {
  const { git } = useVelmora().state
  const key = computed(() => {
    const { projectId, worktreePath } = checkout() ?? { projectId: '', worktreePath: null }
    return worktreePath ? linkedWorktreeKey(projectId, worktreePath) : projectId
  })
  const read = (at: string) => git.commitMessageDrafts[at] ?? ''
  const write = (at: string, text: string) => writeCommitMessageDraft(git, at, text)
  function findSent(at: string): string | null {
    const sent = sending.get(at)
    return sent && read(at).startsWith(sent) ? sent : null
  }
  return {
    key,
    message: computed({
      get() {
        const sent = findSent(key.value)
        return sent === null ? read(key.value) : withoutSent(read(key.value), sent)
      },
      set(text) {
        const sent = findSent(key.value)
        write(key.value, sent === null ? text : [sent, ...(text ? [text] : [])].join('\n\n'))
      },
    }),
    send() {
      const at = key.value
      sending.set(at, read(at))
      const settle = followSent(() => read(at))
      return isDone => {
        sending.delete(at)
        write(at, settle(isDone))
      }
    },
  }
}
