import { type Ref, ref } from 'vue'
import { getActivePlatformAdapter, useToastQueue } from '@/platform/backend-bridge.ts'
import { useVelmora } from '../../useVelmora.ts'
import type { RelocateProjectResult } from './projects-slice.ts'

/** Path of the user's home folder. Empty until it is loaded. */
const home = ref('')
let isAsked = false

/** For a project whose folder was moved: asks for the new folder, and shows the result in a toast. */
export function useLocateProjectFolder(): {
  home: Readonly<Ref<string>>
  /** Asks for the new folder. With `quiet`, errors aren't shown, because the caller does that. */
  locate: (projectId: string, quiet?: boolean) => Promise<RelocateProjectResult>
} {
  const store = useVelmora()
  const toasts = useToastQueue()
  if (!isAsked) {
    isAsked = true
    getActivePlatformAdapter()
      .paths.homeDir()
      .then(
        path => (home.value = path),
        () => {},
      )
  }
  async function locate(projectId: string, quiet = false): Promise<RelocateProjectResult> {
    const name = store.getProjectById(projectId)?.name ?? 'Folder'
    const result = await store.relocateProject(projectId)
    if (result.ok) {
      const { tellFolderFound } = await import('./folder-notices.ts')
      void tellFolderFound({ name, path: result.path }, () => locate(projectId))
    } else if ('error' in result && !quiet)
      toasts.add({
        title: 'Unable to locate folder',
        description: result.error,
        icon: 'i-lucide-circle-alert',
        color: 'error',
      })
    return result
  }
  return { home, locate }
}
