/** Local networks: the first number of an address, with the range of the second. */
const OWN_NETWORKS: Readonly<Record<string, readonly [number, number]>> = {
  0: [0, 255],
  10: [0, 255],
  127: [0, 255],
  169: [254, 254],
  172: [16, 31],
  192: [168, 168],
}

/** Whether a host name belongs to this computer or a local network. */
function isLocalHostName(host: string): boolean {
  if (host === 'localhost' || host.endsWith('.localhost')) return true
  if (/^\d+(\.\d+){3}$/.test(host)) {
    const [first, second] = host.split('.').map(Number)
    const [from, to] = OWN_NETWORKS[first!] ?? [1, 0]
    return second! >= from && second! <= to
  }
  return /^\[(::1?\]|f[cd]|fe80:)/.test(host)
}

/** The origin of a local web address, with a host to which one can connect; null for other addresses. */
export function localOriginOfUrl(text: string): string | null {
  if (!URL.canParse(text)) return null
  const { protocol, hostname, port } = new URL(text)
  if (!/^https?:$/.test(protocol) || !isLocalHostName(hostname)) return null
  // A server that listens on all interfaces is reached at the local one.
  const host = { '0.0.0.0': '127.0.0.1', '[::]': '[::1]' }[hostname] ?? hostname
  return `${protocol}//${host}${port && `:${port}`}`
}

/** The same path at another origin. */
export function withPublicOrigin(url: string, publicOrigin: string): string {
  const { pathname, search, hash } = new URL(url)
  return new URL(publicOrigin).origin + pathname + search + hash
}
