import type { FailureReason } from '@shared/errors.ts'
import { type ForgeRef, forgeDisplayName, isDefaultForgeRef } from '@shared/forge-refs.ts'
import type { ForgeAvailabilityKind } from '@shared/pull-requests/availability.ts'
import { explainSilence, isBeforeConnection, isDistrusted, sendRequest } from '../../network.ts'

const TIMEOUT_MS = 20_000
const KEPT_ANSWERS = 200
const MAX_REDIRECTS = 3
/** How long to wait after a rate limit, if the forge doesn't say when it ends. */
const USUAL_PAUSE_MS = 60_000

export type ForgeProblem = Exclude<ForgeAvailabilityKind, 'ok'>

interface MoreOfFault {
  /** True if the forge may have carried out the request or not. */
  isUnanswered?: boolean
  reason?: FailureReason
  status?: number
  retryAtMs?: number
  actionUrl?: string
  org?: string
}
export class ForgeError extends Error {
  readonly isUnanswered?: boolean
  readonly reason?: FailureReason
  readonly status?: number
  readonly retryAtMs?: number
  readonly actionUrl?: string
  readonly org?: string

  constructor(
    readonly kind: ForgeProblem,
    message: string,
    more: MoreOfFault = {},
  ) {
    super(message)
    Object.assign(this, more)
  }
}

/** Returns an address only if it is one of a web page. It comes from a forge, and is opened in the person's browser. */
export function webAddress(value: unknown): string | null {
  if (typeof value !== 'string' || !URL.canParse(value)) return null
  return /^https?:$/.test(new URL(value).protocol) ? value : null
}

/** Tells if a forge or host is on this machine. Only there, unencrypted connections are allowed. */
export const isLoopback = (instance: string) =>
  /^(localhost|127\.\d+\.\d+\.\d+|\[::1\])(:\d+)?(\/|$)/.test(instance)

/** Address that is used in place of GitHub's public host. Set by tests. */
export const githubAddress = () => process.env.ORVO_GITHUB_ADDRESS?.replace(/\/$/, '')

export function webBase(origin: ForgeRef): string {
  if (isDefaultForgeRef(origin)) return githubAddress() ?? 'https://github.com'
  return `${isLoopback(origin.instance) ? 'http' : 'https'}://${origin.instance}`
}

/**
 * Tells if an address is below another one. Only addresses below a forge's own may get its token, because there may be other
 * programs at the same host.
 */
export function isBelow(base: string, address: string): boolean {
  // Some servers decode "%2F" before they resolve "..".
  const { origin, pathname } = new URL(address.replace(/%2f/gi, '/'))
  return (origin + pathname).startsWith(new URL(`${base}/`).href)
}

export function repositoryPage(origin: ForgeRef, repoFullName: string): string {
  const parts = repoFullName.split('/').map(encodeURIComponent)
  if (origin.forge === 'azure-devops') parts.splice(-1, 0, '_git')
  return `${webBase(origin)}/${parts.join('/')}`
}

export const cloneAddress = (origin: ForgeRef, repoFullName: string): string =>
  `${repositoryPage(origin, repoFullName)}${origin.forge === 'azure-devops' ? '' : '.git'}`

export interface HttpOptions {
  origin: ForgeRef
  /** Beginning of the addresses of all requests. */
  base: string
  headers: Record<string, string>
}
export interface HttpAnswer<T> {
  body: T
  headers: Headers
}
interface Request {
  method?: string
  body?: unknown
  /** Form data, which is sent in place of a JSON body. */
  form?: FormData
}

/** Fields of an answer that may contain an error message. They differ between forges. */
interface Told {
  message?: unknown
  error?: unknown
  error_description?: unknown
  errors?: unknown
}
function wordsOf(value: unknown): string[] {
  if (typeof value === 'string') return value.trim() ? [value.trim()] : []
  if (Array.isArray(value)) return value.flatMap(wordsOf)
  if (!value || typeof value !== 'object') return []
  const { message, detail, ...others } = value as Record<string, unknown>
  if (message || detail) return [...wordsOf(message), ...wordsOf(detail)]
  // Some errors are listed by field, as in {"base": ["Another open merge request exists"]}.
  return Object.entries(others).flatMap(([, part]) => (Array.isArray(part) ? wordsOf(part) : []))
}
export function refusalText(answer: unknown): string {
  if (typeof answer !== 'object' || !answer) return ''
  const { message, error, error_description: description, errors } = answer as Told
  const general = wordsOf(message)
  const exact = [...wordsOf(errors), ...wordsOf(description)]
  // A general message, such as "Validation Failed", is left out if there are exact ones.
  const said = exact.length ? exact : [...general, ...wordsOf(error)]
  return [...new Set(said)].join(' ')
}

export class ForgeHttp {
  private readonly kept = new Map<string, { etag: string; answer: HttpAnswer<unknown> }>()
  private pausedUntil = 0

  constructor(private readonly options: HttpOptions) {}

  get name(): string {
    return forgeDisplayName(this.options.origin)
  }

  async ask<T>(path: string, request: Request = {}): Promise<T> {
    return (await this.send<T>(path, request)).body
  }

  /** Reads a list that is divided into pages. Follows the links to the next page until there are enough records. */
  async askPages<T>(path: string, most = 1000): Promise<T[]> {
    const found: T[] = []
    for (let next: string | undefined = path; next && found.length < most;) {
      const { body, headers }: HttpAnswer<T[]> = await this.send<T[]>(next)
      found.push(...body)
      const link: string | undefined = /<([^>]+)>;\s*rel="?next"?/.exec(headers.get('link') ?? '')?.[1]
      next = link && this.ownPath(link)
    }
    return found.slice(0, most)
  }

  /** Returns the whole address if it belongs to the forge's API, which gets the token. */
  ownPath(address: string): string | undefined {
    const { base } = this.options
    if (!address) return undefined
    const { href } = new URL(address, base)
    return isBelow(base, href) ? href : undefined
  }

  async send<T>(path: string, { method = 'GET', body, form }: Request = {}): Promise<HttpAnswer<T>> {
    if (Date.now() < this.pausedUntil) throw this.limited(this.pausedUntil)
    const address = /^https?:/.test(path) ? path : this.options.base + path
    const known = method === 'GET' ? this.kept.get(address) : undefined
    const response = await this.fetch(address, {
      method,
      body: form ?? (body === undefined ? undefined : JSON.stringify(body)),
      headers: {
        ...this.options.headers,
        'User-Agent': 'Orvo',
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...(known && { 'If-None-Match': known.etag }),
      },
    })
    if (response.status === 304 && known) return known.answer as HttpAnswer<T>
    const told = await this.read(response)
    if (!response.ok || isSignInPage(response)) throw this.explain(response, told)
    const answer = { body: told as T, headers: response.headers }
    const etag = response.headers.get('etag')
    if (method === 'GET' && etag) this.keep(address, etag, answer)
    return answer
  }

  private keep(address: string, etag: string, answer: HttpAnswer<unknown>): void {
    this.kept.delete(address)
    this.kept.set(address, { etag, answer })
    if (this.kept.size > KEPT_ANSWERS) this.kept.delete(this.kept.keys().next().value!)
  }

  private async fetch(address: string, init: RequestInit, redirects = 0): Promise<Response> {
    let response: Response
    try {
      response = await sendRequest(address, {
        ...init,
        redirect: 'manual',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      })
    } catch (error) {
      throw this.unreachable(error)
    }
    const target = response.status >= 300 && response.status < 400 && response.headers.get('location')
    if (!target) return response
    await response.body?.cancel()
    const { href, host, pathname } = new URL(target, address)
    const next = this.ownPath(href)
    if (!next)
      throw new ForgeError(
        'failed',
        `${this.name} sends us on to ${host}${pathname}, which doesn't get your token. ${this.adviseSignIn()} Otherwise, check the address of this account in Settings.`,
      )
    if (redirects === MAX_REDIRECTS)
      throw new ForgeError('failed', `${this.name} sends us around in a circle.`)
    // If a request that changes something is redirected, it is repeated only after status 307 or 308. After any other, the method
    // and the body would be lost.
    if (init.method !== 'GET' && response.status !== 307 && response.status !== 308)
      throw new ForgeError(
        'failed',
        `${this.name} has moved this repository. Update the address of its remote.`,
      )
    return await this.fetch(next, init, redirects + 1)
  }

  private adviseSignIn(): string {
    const { host } = new URL(this.options.base)
    return `If your network wants you to sign in, open ${host} in your browser and do so, then try again.`
  }
  private unreachable(error: unknown): ForgeError {
    const { host } = new URL(this.options.base)
    return new ForgeError(isDistrusted(error) ? 'failed' : 'offline', explainSilence(error, host), {
      isUnanswered: !isBeforeConnection(error) && !isDistrusted(error),
    })
  }

  private async read(response: Response): Promise<unknown> {
    let text: string
    try {
      text = await response.text()
    } catch (error) {
      if ((error as Error).name === 'TimeoutError') throw this.unreachable(error)
      throw new ForgeError('offline', `${this.name}'s answer broke off. Try again.`, { isUnanswered: true })
    }
    if (!text) return undefined
    try {
      return JSON.parse(text)
    } catch {
      // The answer isn't JSON. It may be an error page of a proxy, or of a forge under maintenance.
      if (!response.ok || isSignInPage(response)) return undefined
      // A company's gate sends its own page with this status if the person has to sign in, and keeps the request from the forge.
      const isOfGate = response.status === 200 && /^\s*</.test(text)
      const message = isOfGate
        ? `A web page came in place of ${this.name}'s answer. ${this.adviseSignIn()}`
        : `${this.name} gave an answer that can't be read. Try again in a moment.`
      throw new ForgeError('failed', message, { isUnanswered: !isOfGate })
    }
  }

  limited(until: number): ForgeError {
    this.pausedUntil = Math.max(this.pausedUntil, until)
    const minutes = Math.ceil((this.pausedUntil - Date.now()) / 60_000)
    const text = `${this.name} has had enough requests from you for now. Try again in ${minutes > 1 ? `${minutes} minutes` : 'a minute'}.`
    return new ForgeError('rateLimited', text, { retryAtMs: this.pausedUntil })
  }
  /**
   * Returns when a request may be repeated that was refused because of a rate limit. Returns 0 if it was refused for another
   * reason.
   */
  private retryTime({ status, headers }: Response): number {
    const after = headers.get('retry-after')
    const isSpent = (headers.get('x-ratelimit-remaining') ?? headers.get('ratelimit-remaining')) === '0'
    if (status !== 429 && !(status === 403 && (after || isSpent))) return 0
    if (after) return /^\d+$/.test(after) ? Date.now() + Number(after) * 1000 : Date.parse(after) || 0
    const reset = Number(headers.get('x-ratelimit-reset') ?? headers.get('ratelimit-reset')) * 1000
    return reset > Date.now() ? reset : Date.now() + USUAL_PAUSE_MS
  }

  private explain(response: Response, told: unknown): ForgeError {
    const { status, headers } = response
    const retryAt = this.retryTime(response)
    if (retryAt) return this.limited(retryAt)
    const text = refusalText(told)
    const fault = (kind: ForgeProblem, message: string, more: MoreOfFault = {}) =>
      new ForgeError(kind, message, { status, ...more })
    if (status === 401 || isSignInPage(response))
      return fault(
        'unauthorized',
        `${this.name} no longer accepts your sign-in. Connect it again in Settings.`,
      )
    const sso = /required;\s*url=(\S+)/.exec(headers.get('x-github-sso') ?? '')?.[1]
    if (sso) return fault('ssoRequired', text, { actionUrl: webAddress(sso) ?? undefined })
    const org = restrictingOrg(text)
    if (org) return fault('orgAccessRestricted', text, { org })
    if (status === 403) {
      const missing = missingScopes(headers)
      if (missing.length || /insufficient_scope/.test(JSON.stringify(told ?? '')))
        return fault(
          'insufficientScopes',
          missing.length ? `Its token lacks ${missing.join(', ')}.` : 'Its token lacks a right for this.',
        )
      return fault('forbidden', text || `${this.name} doesn't allow this to you.`)
    }
    if (status === 404)
      return fault('notFound', `${this.name} doesn't have this, or your account can't see it.`)
    if (status >= 500)
      return fault('failed', `${this.name} has trouble of its own (${status}). Try again later.`, {
        // Only with status 503, the request was refused before anything was done.
        isUnanswered: status !== 503,
      })
    return fault('failed', text || `${this.name} refused this (${status}).`)
  }
}

/** Recognises the sign-in page that Azure DevOps may send when a token has expired. Its status is one of success. */
const isSignInPage = ({ status }: Response) => status === 203

/** Finds the organization in GitHub's message that it admits only approved applications. */
export const restrictingOrg = (text: string): string | undefined =>
  /the `([^`]+)` organization has enabled OAuth App access restrictions/.exec(text)?.[1]

function missingScopes(headers: Headers): string[] {
  const list = (name: string) =>
    (headers.get(name) ?? '')
      .split(',')
      .map(scope => scope.trim())
      .filter(Boolean)
  const granted = list('x-oauth-scopes')
  const accepted = list('x-accepted-oauth-scopes')
  // The forge names several scopes, any of which is enough. "repo" includes all others that begin with it.
  if (!headers.has('x-oauth-scopes') || !accepted.length || accepted.some(scope => granted.includes(scope)))
    return []
  return granted.includes('repo') ? [] : accepted.slice(0, 1)
}
