import { computed, type ComputedRef, type WritableComputedRef } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { linkedWorktreeKey, writeCommitMessageDraft } from '@/model/git/state.ts'
import { keepText } from '@/store/app/kept-texts.ts'
import { readCommitMessage, sentCommitMessages } from '@/store/git/sent-commit-messages.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** A folder with a branch of its own: that of a project, or one of its worktrees. */
export interface Checkout {
  projectId: string
  /** Null for the project's own folder. */
  worktreePath: string | null
}

/** Messages of failed commits that were put back into the field. If later commits fail, too, their messages go below these. */
const refused = new Map<string, string>()
const join = (texts: readonly string[]) => texts.filter(Boolean).join('\n\n')

/** Draft of a checkout's next commit message, shared by all forms. */
export function useCommitMessageDraft(checkout: () => Checkout | null): {
  key: ComputedRef<string>
  message: WritableComputedRef<string>
  /** Clears the field for the next message. Call the returned function with the result when the commit has ended. */
  send: () => (isDone: boolean) => void
} {
  const { state } = useVelmora()
  const { git } = state
  const key = computed(() => {
    const { projectId, worktreePath } = checkout() ?? { projectId: '', worktreePath: null }
    return worktreePath ? linkedWorktreeKey(projectId, worktreePath) : projectId
  })
  const write = (at: string, ...texts: string[]) => writeCommitMessageDraft(git, at, join(texts))
  const read = (at: string) => readCommitMessage(git, at)
  return {
    key,
    message: computed({
      get: () => read(key.value).next,
      set: text => write(key.value, ...read(key.value).sent, text),
    }),
    send() {
      const at = key.value
      const { projectId = '', worktreePath = null } = checkout() ?? {}
      const { sent, next: text } = read(at)
      sentCommitMessages.set(at, [...sent, text])
      return isDone => {
        const { sent: all, next } = read(at)
        const without = (texts: readonly string[]) => texts.toSpliced(texts.indexOf(text), 1)
        const others = without(sentCommitMessages.get(at) ?? [text])
        const before = refused.get(at) ?? ''
        const above = next.startsWith(before) ? before : ''
        const back = isDone ? above : join([above, text.trimEnd()])
        if (others.length) {
          sentCommitMessages.set(at, others)
          refused.set(at, back)
        } else {
          sentCommitMessages.delete(at)
          refused.delete(at)
        }
        if (!all.length) return
        write(at, ...without(all), back, withoutSent(next, above))
        // If the worktree was deleted meanwhile, its field no longer exists.
        const isGone =
          worktreePath && git.linkedWorktrees[projectId]?.every(({ path }) => path !== worktreePath)
        if (!isDone && isGone && text.trim()) keepText(state, text.trim())
      }
    },
  }
}
