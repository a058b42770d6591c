import { z } from 'zod'
import type { UnavailableReason } from '@shared/extensions/pipelines.ts'
import type { Manifest } from '../packages/manifest.ts'
import { sendRequest } from '../../network.ts'
import type { WholeConfig } from '../settings/config-edits.ts'

const MAX_HOPS = 5
const MAX_BYTES = 4 << 20
const TIMEOUT_MS = 20_000
/** Matches headers that extensions can't set, because they are about the connection or the sender. */
const RESERVED =
  /^(?:host|cookie|connection|content-length|transfer-encoding|upgrade|origin|referer|proxy-.*|sec-.*)$/i

const request = z.object({
  url: z.string().max(8000),
  method: z.string().max(10).default('GET'),
  headers: z.record(z.string().max(100), z.string().max(8000)).default({}),
  body: z.string().optional(),
  accountId: z.string().max(200).nullish(),
})

export interface FetchAnswer {
  status: number
  headers: Record<string, string>
  text: string
}

async function readBody(response: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    if (size > MAX_BYTES) throw new Error('The answer is too large.')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}

const REASONS: Readonly<Record<number, UnavailableReason>> = { 401: 'auth', 403: 'auth', 429: 'quota' }

/**
 * Sends a request for an extension, if the person has approved the address. Adds the secret that is meant for it. Redirects are
 * checked in the same way, because `fetch` alone would follow them anywhere, with the same headers.
 */
export async function guardedFetch(
  { permissions: { credentials, network } }: Manifest,
  { accounts, secrets }: Pick<WholeConfig, 'accounts' | 'secrets'>,
  given: unknown,
  problem: (reason: UnavailableReason) => void,
): Promise<FetchAnswer> {
  const parsed = request.safeParse(given)
  if (!parsed.success || !URL.canParse(parsed.data.url)) throw new Error('InvalidArguments')
  const { accountId, headers: own } = parsed.data
  let { body, method } = parsed.data
  let url = new URL(parsed.data.url)
  // The extension itself names the account. It is looked up first, because with the name "global" the extension would get secrets
  // that belong to no account.
  const account = accounts.find(({ id }) => id === accountId)
  const secretsOf = { global: secrets.global, account: account && secrets[account.id] }
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  for (let hop = 0; hop <= MAX_HOPS; hop++) {
    const { origin } = url
    const isFor = (one: { origin: string; methods: readonly string[] }) =>
      one.origin === origin && one.methods.includes(method)
    if (!network.some(isFor) || url.username || url.password)
      throw new Error(`${method} ${origin} was not approved.`)
    const headers = new Headers(Object.entries(own).filter(([name]) => !RESERVED.test(name)))
    for (const { field, header, prefix, scope } of credentials.filter(isFor)) {
      const secret = secretsOf[scope]?.[field]
      headers.delete(header)
      if (secret) headers.set(header, `${prefix}${secret}`)
    }
    const answer = await sendRequest(url, {
      method,
      headers,
      redirect: 'manual',
      signal,
      ...(body !== undefined && method !== 'GET' && method !== 'HEAD' && { body }),
    }).catch((error: Error) => {
      problem('network')
      throw new Error(
        error.name === 'TimeoutError' ? `${origin} didn’t answer.` : `${origin} can’t be reached.`,
      )
    })
    const next = answer.headers.get('location')
    if (answer.status < 300 || answer.status >= 400 || !next || !URL.canParse(next, url.href)) {
      if (!answer.ok) problem(REASONS[answer.status] ?? 'provider')
      return {
        status: answer.status,
        headers: Object.fromEntries(answer.headers),
        text: await readBody(answer),
      }
    }
    await answer.body?.cancel()
    url = new URL(next, url.href)
    if (answer.status !== 307 && answer.status !== 308 && method !== 'HEAD') {
      method = 'GET'
      body = undefined
    }
  }
  throw new Error('This address leads on and on.')
}
