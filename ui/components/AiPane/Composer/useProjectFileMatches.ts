import { type Ref, ref, shallowRef, watch } from 'vue'
import { type ProjectFileMatch, searchProjectFiles } from '@/store/app/search-project-files.ts'

export function useProjectFileMatches(
  query: () => string | null,
  cwd: () => string,
): { found: Readonly<Ref<readonly ProjectFileMatch[]>>; isSearching: Readonly<Ref<boolean>> } {
  const isSearching = ref(false)
  const found = shallowRef<readonly ProjectFileMatch[]>([])
  watch([query, cwd], async ([text, folder], _, onCleanup) => {
    let isCurrent = true
    onCleanup(() => (isCurrent = false))
    // Until the search returns, keep the files that still match, so that the list doesn't jump with each key.
    const wanted = text?.toLowerCase()
    found.value = found.value.filter(
      ({ path }) => wanted !== undefined && path.toLowerCase().includes(wanted),
    )
    isSearching.value = text !== null
    if (text === null) return
    const files = await searchProjectFiles(folder, text)
    if (!isCurrent) return
    found.value = files
    isSearching.value = false
  })
  return { found, isSearching }
}
