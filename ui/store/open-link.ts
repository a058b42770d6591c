import { isAppLink, parseAppLink } from '@shared/app-links.ts'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { openAppLink } from './app/open-app-link.ts'
import { openExternalUrl } from './app/open-local.ts'
import { useVelmora } from './useVelmora.ts'

/** Opens a link to something in this application. Resolves with false if the link is invalid. */
export async function handleAppLinkUrl(url: string): Promise<boolean> {
  const link = parseAppLink(url)
  if (link) await openAppLink(useVelmora(), link)
  return link !== null
}
/**
 * Opens a link. If it leads to something in this application, that is shown here; other links open in the browser. If no browser
 * can be opened, a toast offers to show the web page in a pane.
 */
export async function openLink(url: string): Promise<void> {
  if (isAppLink(url)) {
    await handleAppLinkUrl(url)
    return
  }
  try {
    await openExternalUrl(url)
  } catch (error) {
    if (!/^https?:/i.test(url)) throw error
    const store = useVelmora()
    const onClick = () =>
      void store.openPane({ binding: createBrowserBinding(url), placement: { mode: 'activeTab' } })
    useToastQueue().add({
      id: 'no-browser',
      title: 'The page could not be opened',
      description: toErrorMessage(error),
      icon: 'i-lucide-globe',
      color: 'error',
      actions: [{ label: 'Open in a pane', color: 'neutral', variant: 'outline', onClick }],
    })
  }
}
