import { useLocalStorage } from '@vueuse/core'
import { watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

interface SentCommit {
  text: string
  /** What was checked out then. */
  head: string | null
}
/** By the place where its text stands: the pane may be closed meanwhile, or the window. */
const unanswered = useLocalStorage<Record<string, SentCommit>>(
  'velmora:unanswered-commits',
  {},
  { flush: 'sync', listenToStorageChanges: false },
)

export const commitErrorId = (draftKey: string): string => `commit:${draftKey}`
const plain = (text: string) => text.replace(/\s+/g, ' ').trim()

/**
 * Git goes on when the backend or the window ends, and so a commit may be made although its answer never came. Its text is no
 * draft any more then, and nothing has failed.
 */
export function useLateCommit(of: {
  draftKey: () => string
  cwd: () => string
  head: () => string | null
  isCommitting: () => boolean
  /** Takes a text out of the field, and leaves what was written below it. */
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
  /** To be called before a commit; what it gives, once that is known to be made. */
  return text => {
    const key = of.draftKey()
    unanswered.value[key] = { text, head: of.head() }
    return () => {
      delete unanswered.value[key]
    }
  }
}
