/*
 * Combines the chosen parent folder with the folder name derived from the URL, and shortens the
 * home folder for display.
 */
import { cloneFolderName } from '@shared/clone-url.ts'
import { withoutTrailingSeparators } from '@shared/paths.ts'
import { computed, type ComputedRef } from 'vue'
import { abbreviateHomePath } from '@/model/app/texts/home-path.ts'
import { useLocateProjectFolder } from '@/store/workspace/projects/locate-project-folder.ts'

/** Path of the future clone, as shown to the person; empty until a folder is chosen. */
export function useCloneTargetPath(
  url: () => string | null | undefined,
  folder: () => string | null | undefined,
): ComputedRef<string> {
  const { home } = useLocateProjectFolder()
  return computed(() => {
    const parent = folder()?.trim()
    if (!parent) return ''
    const address = url()
    // A backslash anywhere in the parent selects Windows separators.
    const separator = parent.includes('\\') ? '\\' : '/'
    // With the folder name `app`, `/src/` becomes `/src/app` and not `/src//app`. Without a URL,
    // the parent itself is shown.
    const path = address ? withoutTrailingSeparators(parent) + separator + cloneFolderName(address) : parent
    return abbreviateHomePath(path, home.value)
  })
}
