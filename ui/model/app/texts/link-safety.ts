const LOCAL = ['localhost', '127.0.0.1', '[::1]']

export interface LinkSafety {
  /** The host of the link, or the text itself if it isn't a valid URL. */
  host: string
  warning: string | null
}

/** Checks a link for signs of fraud before it is opened. */
export function inspectLinkSafety(address: string): LinkSafety {
  if (!URL.canParse(address))
    return { host: address, warning: "This link is malformed — its destination can't be verified." }
  const { hostname: host, protocol } = new URL(address)
  if (host.split('.').some(label => label.toLowerCase().startsWith('xn--')))
    return { host, warning: 'This domain uses Punycode and may imitate another site.' }
  const isOpen = protocol !== 'https:' && !LOCAL.includes(host)
  return { host, warning: isOpen ? 'This link is not HTTPS — data sent to it is not encrypted.' : null }
}
