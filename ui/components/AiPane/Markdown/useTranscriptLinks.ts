import { parseAppLink } from '@shared/app-links.ts'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
import type { FilePlace } from '@/store/app/open-local.ts'
import { openPullRequestUrlOrExternal } from '@/store/pull-requests/link-routing.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenFileRouting } from '@/store/workspace/routing/open-file-routing.ts'
import { useThreadOpener } from '../Context/useThreadOpener.ts'
import { attempt } from '@/store/app/attempt.ts'

/** Follows the files and addresses that a text names. What fails is told by the page. */
export function useTranscriptLinks(): {
  /** In the first pane beside this one that shows files, or else in the person's editor. */
  openFile: (place: FilePlace & { text?: string }) => Promise<unknown>
  /** A thread opens where the one is shown that names it. */
  openAddress: (url: string, event?: Event) => Promise<unknown>
} {
  const { state } = useVelmora()
  const scope = usePaneScope()
  const files = useOpenFileRouting()
  const threads = useThreadOpener()

  return {
    openFile: ({ column = null, line = null, path, text = path }) =>
      attempt(state, () => files.openFile({ kind: 'file', text, path, line, column }, scope)),
    openAddress: (url, event) =>
      attempt(state, () => {
        const link = parseAppLink(url)
        return link?.kind === 'thread'
          ? threads.open(link.threadId, event)
          : openPullRequestUrlOrExternal(url)
      }),
  }
}
