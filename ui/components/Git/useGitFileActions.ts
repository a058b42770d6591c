import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { GitFileContext } from './git-repository.ts'

const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1)

export interface GitFileActions {
  openHistory: (path: string) => void
  openBlame: (path: string) => void
  copyText: (text: string) => void
}

/** What can be done with a file of a repository, wherever it is named. */
export function useGitFileActions(repository: () => GitFileContext | null | undefined): GitFileActions {
  const store = useVelmora()
  function inRepository(open: (projectId: string, cwd: string, rev: string | null) => unknown): void {
    const { projectId, cwd, rev } = repository() ?? {}
    const folder = cwd ?? (projectId ? store.getProjectById(projectId)?.path : null)
    if (projectId && folder) void open(projectId, folder, rev ?? null)
  }
  return {
    openHistory: path =>
      inRepository((projectId, cwd) =>
        store.openGitFileHistoryPaneInDedicatedTab(projectId, cwd, `History · ${fileName(path)}`, path),
      ),
    openBlame: path =>
      inRepository((projectId, cwd, rev) => {
        const label = `Blame · ${fileName(path)}${rev ? ` @ ${rev.slice(0, 8)}` : ''}`
        return store.openGitBlamePaneInDedicatedTab(projectId, cwd, label, path, rev)
      }),
    copyText(text) {
      getActivePlatformAdapter()
        .clipboard.writeText(text)
        .catch((error: unknown) => console.error('[git] failed to copy to the clipboard', error))
    },
  }
}
