import { createHash, randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { explainSilence, sendRequest } from '../../network.ts'
import type { Secrets } from '../../storage/secrets.ts'
import { readWhole } from './http-exchange.ts'

/** How long to wait until the person has signed in in the browser. */
const PATIENCE_MS = 10 * 60_000
const ANSWER_MS = 20_000
/** If a token expires within this time, it is renewed before it is used. */
const SPARE_MS = 60_000
export const CANCELLED = 'Sign-in cancelled'

type Fields = Record<string, unknown>
interface Authority {
  authorize: string
  token: string
  register: string | null
  scope: string | null
}
/** A stored token. It is only sent to the origin (scheme and host) that it was made for. */
interface Grant {
  origin: string
  accessToken: string
  refreshToken: string | null
  endsAtMs: number | null
  tokenAddress: string
  clientId: string
  clientSecret: string | null
  resource: string
}

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)

/** Throws unless an address uses HTTPS, or HTTP on this computer. */
function checkAddress(address: unknown): string {
  const url = URL.parse(String(address))
  const isHere = url && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname)
  if (url?.protocol === 'https:' || (isHere && url.protocol === 'http:')) return url.href
  throw new Error('The server names a place for signing in that is not safe.')
}
/** Thrown when a server can't say whether a sign-in is valid, because it can't be reached or has trouble of its own. */
class NoAnswer extends Error {}

async function ask(address: string, { signal, ...init }: RequestInit = {}): Promise<Fields> {
  const { host, href } = new URL(checkAddress(address))
  const late = AbortSignal.timeout(ANSWER_MS)
  const response = await sendRequest(href, {
    redirect: 'error',
    signal: signal ? AbortSignal.any([late, signal]) : late,
    ...init,
  }).catch((error: unknown) => {
    signal?.throwIfAborted()
    throw new NoAnswer(explainSilence(error, host))
  })
  if (response.status >= 500) throw new NoAnswer(`${host} has trouble of its own (${response.status}).`)
  const answer = JSON.parse((await readWhole(response)) || '{}') as Fields
  if (response.ok) return answer
  const reason = textOf(answer.error_description) ?? textOf(answer.error) ?? `answer ${response.status}`
  throw new Error(`The sign-in was refused: ${reason}`)
}
async function firstOf(addresses: readonly string[], signal: AbortSignal): Promise<Fields | null> {
  for (const address of addresses) {
    const found = await ask(address, { signal }).catch(() => null)
    signal.throwIfAborted()
    if (found) return found
  }
  return null
}
/** Returns the addresses at which a server may describe how to sign in, with and without its path. */
const wellKnown = (name: string, { origin, pathname }: URL) => {
  const path = pathname.replace(/\/$/, '')
  return [...new Set([`${origin}/.well-known/${name}${path}`, `${origin}/.well-known/${name}`])]
}

async function findAuthority(
  serverUrl: string,
  challenge: string | null,
  signal: AbortSignal,
): Promise<Authority> {
  const server = new URL(serverUrl)
  const told = /resource_metadata="([^"]+)"/.exec(challenge ?? '')?.[1]
  const about = await firstOf(
    [...(told ? [told] : []), ...wellKnown('oauth-protected-resource', server)],
    signal,
  )
  const [named] = Array.isArray(about?.authorization_servers)
    ? (about.authorization_servers as unknown[])
    : []
  const issuer = new URL(textOf(named) ?? server.origin)
  const record = await firstOf(
    [
      ...wellKnown('oauth-authorization-server', issuer),
      ...wellKnown('openid-configuration', issuer),
      `${issuer.href.replace(/\/$/, '')}/.well-known/openid-configuration`,
    ],
    signal,
  )
  const methods = record?.code_challenge_methods_supported
  if (Array.isArray(methods) && !methods.includes('S256'))
    throw new Error('The server has no safe way to sign in.')
  const scopes = about?.scopes_supported
  return {
    authorize: checkAddress(record?.authorization_endpoint ?? `${issuer.origin}/authorize`),
    token: checkAddress(record?.token_endpoint ?? `${issuer.origin}/token`),
    register: record ? textOf(record.registration_endpoint) : `${issuer.origin}/register`,
    scope: Array.isArray(scopes) && scopes.length ? scopes.join(' ') : null,
  }
}

interface Callback {
  address: string
  /** Resolves to the code that the browser brings back after the sign-in. */
  code: Promise<string>
  close: () => void
}
/** Waits at an address on localhost, to which the browser is sent at the end of the sign-in. */
async function awaitBrowser(state: string, signal: AbortSignal): Promise<Callback> {
  let resolve!: (code: string) => void
  let reject!: (error: Error) => void
  const code = new Promise<string>((done, fail) => {
    resolve = done
    reject = fail
  })
  code.catch(() => {})
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost')
    const isOurs = pathname === '/callback' && searchParams.get('state') === state
    const given = isOurs ? searchParams.get('code') : null
    response.writeHead(isOurs ? 200 : 404, {
      'content-type': 'text/plain; charset=utf-8',
      connection: 'close',
    })
    response.end(
      !isOurs
        ? 'There is nothing here.'
        : given
          ? 'You are signed in. You can close this page and go back to Orvo.'
          : 'You were not signed in. Go back to Orvo to try again.',
    )
    if (given) resolve(given)
    else if (isOurs)
      reject(new Error(searchParams.get('error_description') ?? 'You were not signed in by the server.'))
  })
  signal.addEventListener('abort', () => reject(signal.reason as Error))
  await new Promise<void>((done, fail) => {
    server.once('error', fail)
    server.listen(0, '127.0.0.1', done)
  })
  const { port } = server.address() as AddressInfo
  return { address: `http://127.0.0.1:${port}/callback`, code, close: () => server.close() }
}

const formOf = (fields: Record<string, string | null>) =>
  new URLSearchParams(Object.entries(fields).filter((field): field is [string, string] => field[1] !== null))

/** Signs the person in to MCP servers with OAuth. The tokens are stored in a file that only they can read. */
export class McpSignIns {
  private readonly running = new Map<string, AbortController>()
  /**
   * Tokens that are being renewed. Most servers accept a refresh token only once, so calls at the same time wait for the same
   * renewal.
   */
  private readonly renewing = new Map<string, { token: Promise<string | null>; abort: AbortController }>()

  constructor(
    private readonly secrets: Secrets,
    private readonly openBrowser: (url: string) => Promise<unknown>,
  ) {}

  private read(serverId: string, url: string): Grant | null {
    const grant = JSON.parse(this.secrets.get(serverId) ?? 'null') as Grant | null
    // If the server's address is at another origin by now, it may be another server, which must not get the token.
    return grant && grant.origin === new URL(url).origin ? grant : null
  }
  isSignedIn(serverId: string, url: string): boolean {
    return this.read(serverId, url) !== null
  }
  forget(serverId: string): void {
    // Cancels running requests, because a late response would store a token again.
    this.cancel(serverId)
    this.renewing.get(serverId)?.abort.abort()
    this.secrets.set(serverId, null)
  }
  private async takeToken(
    serverId: string,
    grant: Omit<Grant, 'accessToken' | 'endsAtMs'>,
    form: Record<string, string | null>,
    signal: AbortSignal,
  ): Promise<string> {
    const { clientId, clientSecret, resource, tokenAddress } = grant
    const answer = await ask(tokenAddress, {
      method: 'POST',
      signal,
      body: formOf({ ...form, client_id: clientId, client_secret: clientSecret, resource }),
    })
    const accessToken = textOf(answer.access_token)
    if (!accessToken) throw new Error('The sign-in gave no token.')
    const seconds = Number(answer.expires_in)
    const next: Grant = {
      ...grant,
      accessToken,
      refreshToken: textOf(answer.refresh_token) ?? grant.refreshToken,
      endsAtMs: seconds > 0 ? Date.now() + seconds * 1000 : null,
    }
    signal.throwIfAborted()
    this.secrets.set(serverId, JSON.stringify(next))
    return accessToken
  }
  /**
   * Returns the token for a server, and renews it if needed. Null if the person isn't signed in there. Throws if that can't be
   * known at the moment: without a token, the server would refuse the request, and the person would seem signed out.
   */
  async getToken(serverId: string, url: string): Promise<string | null> {
    const grant = this.read(serverId, url)
    if (!grant || grant.endsAtMs === null || grant.endsAtMs > Date.now() + SPARE_MS)
      return grant?.accessToken ?? null
    if (!grant.refreshToken) return null
    const known = this.renewing.get(serverId)
    if (known) return await known.token
    const abort = new AbortController()
    const form = { grant_type: 'refresh_token', refresh_token: grant.refreshToken }
    const renewing = {
      abort,
      token: this.takeToken(serverId, grant, form, abort.signal)
        .catch((error: unknown) => {
          if (error instanceof NoAnswer) throw error
          return null
        })
        .finally(() => {
          if (this.renewing.get(serverId) === renewing) this.renewing.delete(serverId)
        }),
    }
    this.renewing.set(serverId, renewing)
    return await renewing.token
  }

  async start(serverId: string, url: string, challenge: string | null): Promise<void> {
    this.cancel(serverId)
    const abort = new AbortController()
    this.running.set(serverId, abort)
    const timer = setTimeout(
      () => abort.abort(new Error('Nobody signed in within ten minutes. Try again.')),
      PATIENCE_MS,
    ).unref()
    const state = randomBytes(24).toString('base64url')
    const callback = await awaitBrowser(state, abort.signal)
    try {
      const authority = await findAuthority(url, challenge, abort.signal)
      const client = await this.register(authority, callback.address, abort.signal)
      const proof = randomBytes(48).toString('base64url')
      const address = new URL(authority.authorize)
      const { href: resource, origin } = new URL(url)
      for (const [name, value] of formOf({
        response_type: 'code',
        client_id: client.clientId,
        redirect_uri: callback.address,
        state,
        code_challenge: createHash('sha256').update(proof).digest('base64url'),
        code_challenge_method: 'S256',
        scope: authority.scope,
        resource,
      }))
        address.searchParams.set(name, value)
      abort.signal.throwIfAborted()
      await this.openBrowser(address.href)
      const code = await callback.code
      this.renewing.get(serverId)?.abort.abort()
      await this.takeToken(
        serverId,
        { ...client, origin, resource, refreshToken: null, tokenAddress: authority.token },
        { grant_type: 'authorization_code', code, redirect_uri: callback.address, code_verifier: proof },
        abort.signal,
      )
    } finally {
      clearTimeout(timer)
      callback.close()
      if (this.running.get(serverId) === abort) this.running.delete(serverId)
    }
  }
  private async register({ register }: Authority, address: string, signal: AbortSignal) {
    if (!register)
      throw new Error('This server lets no new programs sign in. Put a key of yours into its headers.')
    const answer = await ask(register, {
      method: 'POST',
      signal,
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({
        client_name: 'Orvo',
        redirect_uris: [address],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: 'none',
      }),
    })
    const clientId = textOf(answer.client_id)
    if (!clientId) throw new Error('The server gave no name under which to sign in.')
    return { clientId, clientSecret: textOf(answer.client_secret) }
  }
  cancel(serverId: string): void {
    this.running.get(serverId)?.abort(new Error(CANCELLED))
  }
  close(): void {
    for (const serverId of this.running.keys()) this.cancel(serverId)
  }
}
