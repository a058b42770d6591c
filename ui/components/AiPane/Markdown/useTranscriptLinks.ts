import { parseAppLink } from '@shared/app-links.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import type { FilePlace } from '@/store/app/open-local.ts'
import { openPullRequestUrlOrExternal } from '@/store/pull-requests/link-routing.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenFileRouting } from '@/store/workspace/routing/open-file-routing.ts'
import { useThreadOpener } from '../Context/useThreadOpener.ts'
import { attempt } from '@/store/app/attempt.ts'

export function useTranscriptLinks(): {
  /** Opens a file in a pane near this one that shows files, or else in the external editor. */
  openFile: (place: FilePlace & { text?: string }) => Promise<unknown>
  /** Opens a URL. Links to threads open in the same kind of place as the current thread, such as a pane or the rail. */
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
