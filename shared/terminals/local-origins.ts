/** The first number, and how far the second may go. */
const OWN_NETWORKS: Readonly<Record<string, readonly [number, number]>> = {
  0: [0, 255],
  10: [0, 255],
  127: [0, 255],
  169: [254, 254],
  172: [16, 31],
  192: [168, 168],
}

/** Whether a name leads to this machine or a network of its own. */
function isLocalHostName(host: string): boolean {
  if (host === 'localhost' || host.endsWith('.localhost')) return true
  if (/^\d+(\.\d+){3}$/.test(host)) {
    const [first, second] = host.split('.').map(Number)
    const [from, to] = OWN_NETWORKS[first!] ?? [1, 0]
    return second! >= from && second! <= to
  }
  return /^\[(::1?\]|f[cd]|fe80:)/.test(host)
}

/** Where a local address of the web is served, with a host that can be called; null for every other address. */
export function localOriginOfUrl(text: string): string | null {
  if (!URL.canParse(text)) return null
  const { protocol, hostname, port } = new URL(text)
  if (!/^https?:$/.test(protocol) || !isLocalHostName(hostname)) return null
  // What listens everywhere is called here.
  const host = { '0.0.0.0': '127.0.0.1', '[::]': '[::1]' }[hostname] ?? hostname
  return `${protocol}//${host}${port && `:${port}`}`
}

/** The same page at another origin. */
export function withPublicOrigin(url: string, publicOrigin: string): string {
  const { pathname, search, hash } = new URL(url)
  return new URL(publicOrigin).origin + pathname + search + hash
}
