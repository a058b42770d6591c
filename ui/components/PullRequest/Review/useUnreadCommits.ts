import { watch } from 'vue'

/** Tells once of commits that have come into a diff since it was opened: nobody who reads further down sees them. */
export function useUnreadCommits(source: {
  /** Names the pull request. */
  subject: () => string
  headSha: () => string | null
  /** Until then an older diff may be shown, which the forge corrects. */
  isLoaded: () => boolean
}): () => boolean {
  const { headSha, isLoaded, subject } = source
  let read: string | null = null
  watch(
    () => [subject(), isLoaded(), headSha()] as const,
    ([now, , head], before) => {
      if (!read || now !== before?.[0] || !before[1]) read = head
    },
    { immediate: true, flush: 'sync' },
  )
  return () => {
    const isNew = headSha() !== read
    read = headSha()
    return isNew
  }
}
