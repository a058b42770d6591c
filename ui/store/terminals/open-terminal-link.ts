/*
 * Routes a terminal link: files go to the editor, URLs that parse as app links are opened by the
 * app, and other URLs go to the pull request or external opener.
 */
import { parseAppLink } from '@shared/app-links.ts'
import type { TerminalLink } from '@shared/contract/terminals.ts'
import { openAppLink } from '../app/open-app-link.ts'
import { openFileInEditor } from '../app/open-local.ts'
import { openPullRequestUrlOrExternal } from '../pull-requests/link-routing.ts'
import type { Velmora } from '../store-slices.ts'

export async function openTerminalLink(store: Velmora, link: TerminalLink): Promise<void> {
  if (link.kind === 'file') return openFileInEditor(link)
  const own = parseAppLink(link.url)
  await (own ? openAppLink(store, own) : openPullRequestUrlOrExternal(link.url))
}
