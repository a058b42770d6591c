import type { BrowserPipe } from './browser/browser-pipe.ts'
import { FILE_ORIGIN, isFileAddress, isPrivate } from './private-addresses.ts'
import type { ShellServer } from './shell-server.ts'
import type { Initiator } from './types.ts'

/** The browser opens at most six connections to each host name, and every stream keeps one, so requests are distributed. */
const SERVER_NAMES = 64

/** Answer to a site that wants a user name and password. With "Default", the browser asks the person itself. */
export type AuthAnswer =
  | { response: 'ProvideCredentials'; username: string; password: string }
  | { response: 'CancelAuth' | 'Default' }

/**
 * Redirects all requests for private addresses to the local server, with the secret and the frame that sent them. Navigations are
 * checked first; a forbidden one leaves the frame as it is.
 */
export async function interceptPrivateAddresses(
  { root }: BrowserPipe,
  server: ShellServer,
  initiatorOf: (frame: string) => Initiator,
  mayGo: (frame: string, from: Initiator, url: string) => boolean,
  mayLoad: (frame: string, method: string) => Promise<boolean>,
  signIn: (frame: string, site: string) => Promise<AuthAnswer>,
): Promise<void> {
  let next = 0
  root.on('Fetch.requestPaused', async ({ requestId, frameId, request, resourceType }) => {
    const { url, headers, method } = request as {
      url: string
      headers: Record<string, string>
      method: string
    }
    const address = new URL(url)
    const { host, pathname, search } = address
    const from = initiatorOf(String(frameId))
    const isDocument = resourceType === 'Document'
    const may = isDocument
      ? mayGo(String(frameId), from, url)
      : from.origin === FILE_ORIGIN || !isFileAddress(url)
    if (!may || (isDocument && !(await mayLoad(String(frameId), method))))
      return root.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    if (!isPrivate(address)) return root.post('Fetch.continueRequest', { requestId })
    const passed = {
      ...headers,
      'x-orvo-secret': server.secret,
      'x-orvo-host': host,
      'x-orvo-from': `${from.kind} ${from.origin}`,
      'x-orvo-frame': String(frameId),
      'x-orvo-document': String(isDocument),
    }
    root.post('Fetch.continueRequest', {
      requestId,
      url: `http://r${next++ % SERVER_NAMES}.localhost:${server.port}${pathname}${search}`,
      headers: Object.entries(passed).map(([name, value]) => ({ name, value: String(value) })),
    })
  })
  root.on('Fetch.authRequired', async ({ authChallenge, frameId, requestId }) => {
    const { origin } = authChallenge as { origin: string }
    const authChallengeResponse = await signIn(String(frameId), origin)
    root.post('Fetch.continueWithAuth', { requestId, authChallengeResponse })
  })
  await root.send('Fetch.enable', {
    handleAuthRequests: true,
    patterns: [{ urlPattern: 'https://orvo-*.localhost/*' }, { urlPattern: '*', resourceType: 'Document' }],
  })
}
