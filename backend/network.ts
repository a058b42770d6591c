import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { createSecureContext, type SecureContext } from 'node:tls'
import { promisify } from 'node:util'
import type { Agent, Dispatcher } from 'undici'
import { findProxies, type Proxies, isSparedAddress, readAuthorities } from '@system/network.ts'
import { isOnlyOffered } from '@system/programs.ts'
import { learnOwnEnvironment } from './environment.ts'

/** The types of `fetch` lack this field, which Node.js accepts. */
type Connected = RequestInit & { dispatcher: Dispatcher }

/**
 * Reads the certificate authorities that the person has named to git alone, as many companies advise. Otherwise, git would reach a
 * forge whose pull requests Orvo can't read.
 */
async function readGitAuthorities(): Promise<string[]> {
  const read = async (scope: string) => {
    const args = ['config', scope, '--includes', '--type=path', '--get', 'http.sslCAInfo']
    return (await promisify(execFile)('git', args, { windowsHide: true })).stdout.trim()
  }
  // macOS would open a window that offers to install git.
  if (await isOnlyOffered('git')) return []
  try {
    const named = process.env.GIT_SSL_CAINFO || (await read('--global').catch(() => read('--system')))
    return [await readFile(named, 'utf8')]
  } catch {
    return []
  }
}
let trust: SecureContext | undefined
async function openAgent(limits: Agent.Options = {}): Promise<Dispatcher> {
  // Loaded with the first request, because it takes some 10 MB of memory.
  const { EnvHttpProxyAgent } = await import('undici')
  trust ??= createSecureContext({ ca: [...readAuthorities(), ...(await readGitAuthorities())] })
  const tls = { secureContext: trust }
  const openWith = ({ httpProxy = '', httpsProxy = '', noProxy = '' }: Partial<Proxies>) =>
    new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy, ...limits, connect: tls, proxyTls: tls })
  const direct = openWith({})
  const proxies = findProxies()
  if (!proxies) return direct
  // `undici` doesn't know networks in `NO_PROXY`.
  return openWith(proxies).compose(dispatch => (request, handler) => {
    const isSpared = isSparedAddress(new URL(request.origin!).hostname, proxies.noProxy)
    return isSpared ? direct.dispatch(request, handler) : dispatch(request, handler)
  })
}
let usual: Promise<Dispatcher> | undefined
let unlimited: Promise<Dispatcher> | undefined

/**
 * Sends a request as the person's other programs do: through the same proxy, and trusting the same certificate authorities. Each
 * request to another computer has to use this function, because `fetch` alone knows neither.
 */
export async function sendRequest(address: string | URL, init: RequestInit = {}): Promise<Response> {
  await learnOwnEnvironment()
  const dispatcher = await (usual ??= openAgent())
  return fetch(address, { ...init, dispatcher } as Connected)
}
/** Sends a request whose response may take hours. `sendRequest` gives up after five minutes without data. */
export async function sendLongRequest(address: string | URL, init: RequestInit): Promise<Response> {
  await learnOwnEnvironment()
  const dispatcher = await (unlimited ??= openAgent({ headersTimeout: 0, bodyTimeout: 0 }))
  return fetch(address, { ...init, dispatcher } as Connected)
}

interface ConnectionError extends Error {
  code?: string
  syscall?: string
  address?: string
  port?: number
  cause?: ConnectionError
  /** Errors of the single connections, if the host has several addresses. */
  errors?: ConnectionError[]
}
/** Lists an error and its causes, the deepest one last. */
function listCauses(error: unknown): ConnectionError[] {
  const { cause, errors } = error as ConnectionError
  const deeper = errors?.[0] ?? cause
  return [error as ConnectionError, ...(deeper ? listCauses(deeper) : [])]
}
const findCause = (error: unknown): ConnectionError => listCauses(error).at(-1)!
/** Returns the status with which a proxy has refused to connect to a server. */
const findProxyRefusal = (error: unknown): string | undefined =>
  /Proxy response \((\d+)\)/.exec(findCause(error).message)?.[1]
const isProxyGone = (error: unknown): boolean =>
  listCauses(error).some(({ code }) => code === 'UND_ERR_PRX_CONN')

/**
 * Tells if a request failed before the connection was made. After any other failure, the server may have carried out the request.
 */
export function isBeforeConnection(error: unknown): boolean {
  const { code, message, syscall = '' } = findCause(error)
  return (
    code === 'UND_ERR_CONNECT_TIMEOUT' ||
    /^(connect|getaddrinfo)$/.test(syscall) ||
    /before secure TLS connection/.test(message) ||
    isProxyGone(error) ||
    !!findProxyRefusal(error)
  )
}
export const isDistrusted = (error: unknown): boolean =>
  /CERT|SIGNATURE|SSL|TLS/.test(findCause(error).code ?? '')

/** Explains to the person, in a sentence, why a server hasn't answered. */
export function explainSilence(error: unknown, host: string): string {
  const cause = findCause(error)
  const { httpProxy, httpsProxy } = findProxies() ?? {}
  const proxy = [httpsProxy, httpProxy].find(
    address => address && URL.canParse(address) && (isProxyGone(error) || isAbout(cause, new URL(address))),
  )
  if (proxy) return `The proxy ${new URL(proxy).host} can't be reached. Check your proxy settings.`
  const refusal = findProxyRefusal(error)
  if (refusal === '407')
    return 'Your proxy wants a user name and a password that it knows. Write them into its address in your proxy settings, then restart Orvo.'
  if (refusal?.startsWith('5')) return `Your proxy can't reach ${host} (${refusal}). Try again in a moment.`
  if (refusal) return `Your proxy refuses the way to ${host} (${refusal}).`
  if (isDistrusted(error))
    return `The certificate of ${host} isn't trusted on this computer. If it is your company's, name the file of its authority in NODE_EXTRA_CA_CERTS, then restart Orvo.`
  if (cause.code === 'ENOTFOUND' || cause.code === 'EAI_AGAIN')
    return `No computer called ${host} can be found. Check the address and your network connection.`
  if (cause.code === 'ECONNREFUSED') return `${host} refuses the connection.`
  if (cause.name === 'TimeoutError' || /TIMEOUT|TIMEDOUT/.test(cause.code ?? ''))
    return `${host} took too long to answer. Try again in a moment.`
  return `${host} can't be reached. Check your network connection.`
}
/**
 * Tells if an address is the one that couldn't be reached. The error has the host's name only if the name couldn't be resolved, and
 * otherwise only the port.
 */
function isAbout(error: ConnectionError & { hostname?: string }, { hostname, port }: URL): boolean {
  if (error.hostname) return error.hostname === hostname
  return error.syscall === 'connect' && String(error.port) === (port || '80')
}
