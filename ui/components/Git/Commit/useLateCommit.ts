import { useLocalStorage } from '@vueuse/core'
import { watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

interface SentCommit {
  text: string
  head: string | null
}
/** Commits without an answer so far, by draft key. Stored, because the pane or window may be closed before the commit ends. */
const unanswered = useLocalStorage<Record<string, SentCommit>>(
  'velmora:unanswered-commits',
  {},
  { flush: 'sync', listenToStorageChanges: false },
)

export const commitErrorId = (draftKey: string): string => `commit:${draftKey}`
const plain = (text: string) => text.replace(/\s+/g, ' ').trim()

/**
 * Git continues if the backend or the window ends, so a commit may succeed although its answer never arrives. Once the head has
 * changed to a commit with the sent message, its text is removed from the field and its error is dismissed.
 */
export function useLateCommit(of: {
  draftKey: () => string
  cwd: () => string
  head: () => string | null
  isCommitting: () => boolean
  /** Removes a text from the field, but keeps what was written below it. */
  drop: (text: string) => void
}): (text: string) => () => void {
  const toasts = useToastQueue()
  watch(
    [of.draftKey, of.head, of.isCommitting],
    async ([key, head, isCommitting]) => {
      const sent = unanswered.value[key]
      if (!sent || isCommitting || !head || head === sent.head) return
      const request = { cwd: of.cwd(), limit: 1 }
      const snapshot = await invokeBackend('get_git_repo_snapshot', request).catch(() => null)
      const [newest] = snapshot?.recentCommits ?? []
      const isMade = newest && plain(newest.message ?? newest.subject).startsWith(plain(sent.text))
      if (!isMade || unanswered.value[key] !== sent || of.draftKey() !== key) return
      delete unanswered.value[key]
      of.drop(sent.text)
      toasts.remove(commitErrorId(key))
    },
    { immediate: true },
  )
  /** Notes a commit before it is sent. The returned function removes the note when the answer has arrived. */
  return text => {
    const key = of.draftKey()
    unanswered.value[key] = { text, head: of.head() }
    return () => {
      delete unanswered.value[key]
    }
  }
}
