import { createSocket } from 'node:dgram'
import { existsSync, readFileSync } from 'node:fs'
import { BlockList, isIP } from 'node:net'
import * as tls from 'node:tls'

/** Files in which Linux keeps the certificate authorities that `git` and `curl` trust, such as a company's own. */
const AUTHORITIES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
]
/**
 * Certificate authorities that Orvo's own requests trust: those of Node.js, of the system, and of the person's
 * `NODE_EXTRA_CA_CERTS`. They are given to each connection. Node.js itself would read them from variables when it starts, and the
 * person's programs would inherit those.
 */
export function readAuthorities(env: NodeJS.ProcessEnv = process.env): string[] {
  // Older versions of Node.js can't tell what Windows and macOS trust.
  const { getCACertificates } = tls as { getCACertificates?: (kind: 'system') => string[] }
  const file = [env.SSL_CERT_FILE, ...AUTHORITIES].find(path => path && existsSync(path))
  const read = (path: string | undefined): string[] => {
    try {
      return path ? [readFileSync(path, 'utf8')] : []
    } catch {
      // Node.js, too, leaves out a file that can't be read.
      return []
    }
  }
  const ofSystem = file ? read(file) : (getCACertificates?.('system') ?? [])
  return [...tls.rootCertificates, ...ofSystem, ...read(env.NODE_EXTRA_CA_CERTS)]
}

/** Addresses of well-known servers, of each kind that a network may have. Nothing is sent there. */
const FAR_AWAY = [
  { type: 'udp4', address: '1.1.1.1' },
  { type: 'udp6', address: '2606:4700:4700::1111' },
] as const
/**
 * Tells if the computer has a network that leads further than its own rooms, as the system's routes say. Containers and virtual
 * machines bring networks that are always there, so a list of all networks wouldn't tell.
 */
export async function isConnected(): Promise<boolean> {
  const leads = FAR_AWAY.map(
    ({ address, type }) =>
      new Promise<boolean>(tell => {
        const socket = createSocket(type)
        const end = (error?: unknown) => {
          socket.close()
          tell(!error)
        }
        // For UDP, connecting only looks up the way. The types leave out the error.
        socket.connect(53, address, end as () => void)
      }),
  )
  return (await Promise.all(leads)).includes(true)
}

export interface Proxies {
  httpProxy: string | undefined
  httpsProxy: string | undefined
  /** Hosts that are reached without a proxy. They always include this computer. */
  noProxy: string
}
/**
 * Writes the address of a proxy as a URL that `undici` knows. `curl` also takes one without a scheme, and calls a SOCKS proxy that
 * resolves the names of hosts "socks5h", as `undici` has every one do.
 */
const proxyUrl = (address: string) =>
  address.includes('://') ? address.replace(/^socks5h:/i, 'socks5:') : `http://${address}`

/** Reads the proxies from an environment by the same rules as `curl`. Null if there are none. */
export function findProxies(env: NodeJS.ProcessEnv = process.env): Proxies | null {
  const read = (name: string) => env[name] || env[name.toUpperCase()] || undefined
  const httpProxy = read('http_proxy') ?? read('all_proxy')
  const httpsProxy = read('https_proxy') ?? read('all_proxy')
  const noProxy = read('no_proxy')
  // An asterisk spares all hosts, but only if it stands alone.
  if ((!httpProxy && !httpsProxy) || noProxy === '*') return null
  return {
    httpProxy: httpProxy && proxyUrl(httpProxy),
    httpsProxy: httpsProxy && proxyUrl(httpsProxy),
    noProxy: [noProxy, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(','),
  }
}
/**
 * Tells if `NO_PROXY` spares an address, or the network in which it is, as "10.0.0.0/8" does. `curl` doesn't look up the addresses
 * of names for that. `undici` compares only names.
 */
export function isSparedAddress(hostname: string, noProxy: string): boolean {
  const address = hostname.replace(/^\[(.*)\]$/, '$1')
  const family = (text: string) => (isIP(text) === 6 ? 'ipv6' : 'ipv4')
  if (!isIP(address)) return false
  const spared = new BlockList()
  for (const entry of noProxy.split(/[,\s]+/)) {
    const [network = '', bits] = entry.replace(/^\[(.*)\]$/, '$1').split('/')
    const all = isIP(network) === 6 ? 128 : 32
    const length = bits === undefined ? all : /^\d+$/.test(bits) ? Number(bits) : NaN
    if (isIP(network) && length <= all) spared.addSubnet(network, length, family(network))
  }
  return spared.check(address, family(address))
}
/**
 * Adds this computer to the hosts that a program reaches without a proxy. Otherwise, an agent would send the keys of Orvo's own
 * tools to a company's proxy, which can't reach these tools.
 */
export function reachThisComputer(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const proxies = findProxies(env)
  return proxies ? { ...env, NO_PROXY: proxies.noProxy, no_proxy: proxies.noProxy } : env
}
