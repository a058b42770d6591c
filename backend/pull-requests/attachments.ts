/*
 * Fetches a file attached to a pull request and returns it as base64 with its content type. The
 * project's folder leads to its repository, whose web address and login decide which addresses may
 * be asked and which get the token. Redirects are followed by hand, so that this is decided anew
 * at each hop, and the body is read under a size limit.
 */
import { isDefaultForgeRef } from '@shared/forge-refs.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import { webBase } from './forges/http.ts'
import type { PullReader } from './pull-reader.ts'

const MAX_BYTES = 25 * 1024 * 1024
const TIMEOUT_MS = 60_000
const MAX_REDIRECTS = 5
/** GitHub serves what people attach from these. */
const GITHUB_HOSTS = ['user-images.githubusercontent.com', 'private-user-images.githubusercontent.com']

async function readAtMost(response: Response): Promise<Buffer> {
  const tooLarge = () => new Error('This file is too large to be shown here. Open it at the forge.')
  // Only a shortcut: a missing header counts as 0 and passes, so the loop below has to count what
  // really arrives.
  if (Number(response.headers.get('content-length')) > MAX_BYTES) throw tooLarge()
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += (chunk as Uint8Array).length
    if (size > MAX_BYTES) throw tooLarge()
    chunks.push(chunk as Uint8Array)
  }
  return Buffer.concat(chunks)
}

/** The addresses come from comments by strangers: only the project's own forge is asked, and only it gets the token. */
export async function fetchAttachment(
  reader: PullReader,
  accounts: ForgeAccounts,
  { cwd, url }: { cwd: string; url: string },
): Promise<{ contentType: string; dataBase64: string }> {
  const { repo } = await reader.require(cwd)
  const home = new URL(webBase(repo))
  const login = await accounts.gitLogin(repo)
  // The host includes the port. Another port or a switch from https to http therefore makes an
  // address foreign, and it gets no token.
  const isOwn = (address: URL) => address.protocol === home.protocol && address.host === home.host
  let address = URL.canParse(url) ? new URL(url) : null
  const isKnown = (wanted: URL) =>
    isOwn(wanted) ||
    (isDefaultForgeRef(repo) && wanted.protocol === 'https:' && GITHUB_HOSTS.includes(wanted.host))
  if (!address || !isKnown(address)) throw new Error('This picture lies outside of the forge.')
  // Five redirects are followed, counted from 0 to 4. A sixth finds the counter at 5 and throws,
  // so at most six requests are sent.
  for (let redirects = 0; ; redirects++) {
    const response: Response = await fetch(address, {
      redirect: 'manual',
      signal: AbortSignal.timeout(TIMEOUT_MS),
      headers: isOwn(address) && login ? { Authorization: `Bearer ${login.token}` } : {},
    })
    // A 3xx answer without a location leaves this null and ends in the error for answers that
    // aren't ok.
    const next: string | null =
      response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
    if (next) {
      // A location may be relative, so it is resolved against the address that just answered.
      const target: URL = new URL(next, address)
      // The forge itself may send us to where it stores files; never to this machine or without encryption.
      if (redirects === MAX_REDIRECTS || (!isOwn(target) && target.protocol !== 'https:'))
        throw new Error('This picture lies outside of the forge.')
      await response.body?.cancel()
      address = target
      continue
    }
    if (!response.ok) throw new Error(`The forge doesn't give this file (${response.status}).`)
    const contentType = response.headers.get('content-type') ?? 'application/octet-stream'
    return { contentType, dataBase64: (await readAtMost(response)).toString('base64') }
  }
}
