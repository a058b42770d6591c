import type { ActiveExtension } from '../installations/stored-extension.ts'

/**
 * Tells if an extension may open an address. If the person has clicked something (`pressed`), the addresses to which it may send
 * requests are allowed, too.
 */
export function isApprovedLink({ active }: ActiveExtension, url: string, pressed = false): boolean {
  if (!URL.canParse(url)) return false
  const { origin, protocol, username } = new URL(url)
  const { externalLinks, network } = active.manifest.permissions
  return (
    /^https?:$/.test(protocol) &&
    !username &&
    [...externalLinks, ...(pressed ? network : [])].some(one => one.origin === origin)
  )
}
