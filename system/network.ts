import { existsSync } from 'node:fs'

/** Files in which Linux keeps the certificate authorities that `git` and `curl` trust, such as a company's own. */
const AUTHORITIES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
]
/**
 * Variables by which Node.js also trusts the system's certificate authorities; it has a list of its own. They only count at its
 * start, and are marked, so that the person's programs don't get them.
 */
export function trustAuthoritiesOfSystem(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  if (env.NODE_EXTRA_CA_CERTS || env.NODE_USE_SYSTEM_CA) return {}
  const file = [env.SSL_CERT_FILE, ...AUTHORITIES].find(path => path && existsSync(path))
  return { ...(file ? { NODE_EXTRA_CA_CERTS: file } : { NODE_USE_SYSTEM_CA: '1' }), ORVO_TRUSTS_SYSTEM: '1' }
}
/** Leaves out of an environment what `trustAuthoritiesOfSystem` has added to it. */
export function withoutAuthorities(env: Readonly<NodeJS.ProcessEnv>): NodeJS.ProcessEnv {
  if (!env.ORVO_TRUSTS_SYSTEM) return env
  const { NODE_EXTRA_CA_CERTS: _, NODE_USE_SYSTEM_CA: __, ...own } = env
  return own
}

export interface Proxies {
  httpProxy: string | undefined
  httpsProxy: string | undefined
  /** Hosts that are reached directly, always with this computer. */
  noProxy: string
}
/** The proxies that a person's environment names, as `curl` reads it. Null if there is none. */
export function findProxies(env: NodeJS.ProcessEnv = process.env): Proxies | null {
  const read = (name: string) => env[name] || env[name.toUpperCase()] || undefined
  const httpProxy = read('http_proxy') ?? read('all_proxy')
  const httpsProxy = read('https_proxy') ?? read('all_proxy')
  if (!httpProxy && !httpsProxy) return null
  const spared = [read('no_proxy'), 'localhost', '127.0.0.1', '::1']
  return { httpProxy, httpsProxy, noProxy: spared.filter(Boolean).join(',') }
}
/**
 * Lets a program reach addresses on this computer directly. Otherwise, it would send the keys of Orvo's own tools to the company's
 * proxy, which can't reach them.
 */
export function reachThisComputer(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const proxies = findProxies(env)
  return proxies ? { ...env, NO_PROXY: proxies.noProxy, no_proxy: proxies.noProxy } : env
}
