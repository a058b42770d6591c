const LOCAL = ['localhost', '127.0.0.1', '[::1]']

export interface LinkSafety {
  /** The host that the link leads to, or the text itself where that can't be told. */
  host: string
  warning: string | null
}

/** What a person should know before they follow a link from outside. */
export function inspectLinkSafety(address: string): LinkSafety {
  if (!URL.canParse(address))
    return { host: address, warning: "This link is malformed — its destination can't be verified." }
  const { hostname: host, protocol } = new URL(address)
  if (host.split('.').some(label => label.toLowerCase().startsWith('xn--')))
    return { host, warning: 'This domain uses Punycode and may imitate another site.' }
  const isOpen = protocol !== 'https:' && !LOCAL.includes(host)
  return { host, warning: isOpen ? 'This link is not HTTPS — data sent to it is not encrypted.' : null }
}
