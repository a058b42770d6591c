import { watch } from 'vue'
import { READ_MS } from '@/components/Common/Keyboard/haste.ts'

/** What comes so soon after the changes were opened is what the person reads. */
const OPENING_MS = 10_000

export interface UnreadCommits {
  /** Some came since the changes were opened. After this the person is told. */
  take: () => boolean
  /** They were told otherwise: the commit that comes next is known. */
  skip: () => void
}

/** A colleague's commits come into the diff by themselves, where nobody who reads further down sees them. */
export function useUnreadCommits(source: {
  /** Names the pull request. */
  subject: () => string
  headSha: () => string | null
  isShown: () => boolean
}): UnreadCommits {
  const { headSha, isShown, subject } = source
  let openedAt = 0
  let read: string | null = null
  /** What the person was told of, and when. */
  let told = { head: '', at: Infinity }
  watch(
    () => [subject(), isShown(), headSha()] as const,
    ([now, shown, head], before) => {
      if (now !== before?.[0] || (shown && !before[1])) openedAt = performance.now()
      if (!read || !shown || performance.now() - openedAt < OPENING_MS) read = head
    },
    { immediate: true, flush: 'sync' },
  )
  return {
    take() {
      const head = headSha()
      if (!read || !head || head === read) return false
      if (told.head !== head) told = { head, at: performance.now() }
      // A second press has read nothing yet.
      if (performance.now() - told.at < READ_MS) return true
      read = head
      return false
    },
    skip: () => (read = null),
  }
}
