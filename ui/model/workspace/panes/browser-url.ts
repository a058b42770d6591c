const SCHEME = /^([a-z][a-z\d+.-]*):/i
const HOST_WITH_PORT = /^[^/:]+:\d+([/?#]|$)/
const KNOWN_SCHEMES = ['http', 'https', 'file', 'about']
/** Matches this computer, or a numeric IP address. These rarely have a certificate, so they open with http. */
const LOCAL = /^((?:[\w-]+\.)*localhost|\d{1,3}(\.\d{1,3}){3}|\[[\da-f:]+\])(:\d+)?([/?#]|$)/i
const DOTTED_HOST = /^[^/?#]+\.[^/?#]+/

/** Completes a typed URL; null if it can't be opened. */
export function normalizeBrowserUrl(text: string): string | null {
  const url = text.trim()
  const scheme = HOST_WITH_PORT.test(url) ? null : SCHEME.exec(url)?.[1]
  if (scheme) return KNOWN_SCHEMES.includes(scheme.toLowerCase()) ? url : null
  if (!url || /\s/.test(url)) return null
  if (LOCAL.test(url)) return `http://${url}`
  return DOTTED_HOST.test(url) ? `https://${url}` : null
}
