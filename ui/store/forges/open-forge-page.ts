import { openExternalUrl } from '../app/open-local.ts'

/** An address that a forge gave, in the person's browser. Nothing but web pages: a forge must not name commands of ours. */
export async function openForgePage(address: string | null | undefined): Promise<boolean> {
  if (!address || !URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol)) return false
  await openExternalUrl(address)
  return true
}
