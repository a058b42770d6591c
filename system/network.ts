import { existsSync } from 'node:fs'

/** Files in which Linux keeps the certificate authorities that `git` and `curl` trust, such as a company's own. */
const AUTHORITIES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
]
/**
 * Variables that make Node.js trust the system's certificate authorities in addition to its own list. Node.js reads them only when
 * it starts. `ORVO_TRUSTS_SYSTEM` marks them, so that they can be removed from the environment of the person's programs.
 */
export function trustAuthoritiesOfSystem(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  if (env.NODE_EXTRA_CA_CERTS || env.NODE_USE_SYSTEM_CA) return {}
  const file = [env.SSL_CERT_FILE, ...AUTHORITIES].find(path => path && existsSync(path))
  return { ...(file ? { NODE_EXTRA_CA_CERTS: file } : { NODE_USE_SYSTEM_CA: '1' }), ORVO_TRUSTS_SYSTEM: '1' }
}
/** Removes from an environment the variables that `trustAuthoritiesOfSystem` has added. */
export function withoutAuthorities(env: Readonly<NodeJS.ProcessEnv>): NodeJS.ProcessEnv {
  if (!env.ORVO_TRUSTS_SYSTEM) return env
  const { NODE_EXTRA_CA_CERTS: _, NODE_USE_SYSTEM_CA: __, ...own } = env
  return own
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
 * Adds this computer to the hosts that a program reaches without a proxy. Otherwise, an agent would send the keys of Orvo's own
 * tools to a company's proxy, which can't reach these tools.
 */
export function reachThisComputer(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const proxies = findProxies(env)
  return proxies ? { ...env, NO_PROXY: proxies.noProxy, no_proxy: proxies.noProxy } : env
}
