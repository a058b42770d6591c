import { isAppLink, parseAppLink } from '@shared/app-links.ts'
import { openAppLink } from './app/open-app-link.ts'
import { openExternalUrl } from './app/open-local.ts'
import { useVelmora } from './useVelmora.ts'

/** Opens a link of ours; false when it isn't a sound one. */
export async function handleAppLinkUrl(url: string): Promise<boolean> {
  const link = parseAppLink(url)
  if (link) await openAppLink(useVelmora(), link)
  return link !== null
}
/** Any link: ours inside the window, every other in the person's browser. */
export async function openLink(url: string): Promise<void> {
  if (isAppLink(url)) await handleAppLinkUrl(url)
  else await openExternalUrl(url)
}
