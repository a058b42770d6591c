import { watch } from 'vue'

/** Returns true once if commits were added since the diff was opened, because further down nothing shows them. */
export function useUnreadCommits(source: {
  subject: () => string
  headSha: () => string | null
  /** Before that, the diff may be an older cached one, whose replacement is no new commit. */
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
