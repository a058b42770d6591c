import { openExternalUrl } from '../app/open-local.ts'

/** Opens a URL from a forge in the browser. Only web pages are opened, because another kind of URL could start a program. */
export async function openForgePage(address: string | null | undefined): Promise<boolean> {
  if (!address || !URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol)) return false
  await openExternalUrl(address)
  return true
}
