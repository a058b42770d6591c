import { watch } from 'vue'

/** Returns a function that tells once if commits were added since the diff was opened. The person may not have noticed them. */
export function useUnreadCommits(source: {
  subject: () => string
  headSha: () => string | null
  /** Whether the forge has answered. The first diff may be an older one from the cache, and replacing it is no new commit. */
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
