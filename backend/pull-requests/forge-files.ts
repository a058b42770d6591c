import { isAbsolute } from 'node:path'
import { type ForgeRef, isDefaultForgeRef } from '@shared/forge-refs.ts'
import { sendRequest } from '../network.ts'
import { readPlainFile } from '../read-plain-file.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import { isBelow, isLoopback, webBase } from './forges/http.ts'
import type { PullReader } from './pull-reader.ts'

const MAX_BYTES = 25 * 1024 * 1024
const MAX_UPLOAD = 100 * 1024 * 1024
const TIMEOUT_MS = 60_000
const MAX_REDIRECTS = 5
/** Hosts on which GitHub stores files that are attached to comments. */
const GITHUB_HOSTS = ['user-images.githubusercontent.com', 'private-user-images.githubusercontent.com']

async function readAtMost(response: Response): Promise<Buffer> {
  const tooLarge = () => new Error('This file is too large to be shown here. Open it at the forge.')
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

interface Fetched {
  contentType: string
  data: Buffer
}
const authorize = ({ forge }: ForgeRef, token: string): string =>
  forge === 'azure-devops' ? `Basic ${Buffer.from(`:${token}`).toString('base64')}` : `Bearer ${token}`

/**
 * Downloads a file and follows redirects. The token is sent only to the forge itself, and redirects to this machine are refused.
 */
async function fetchFile(start: URL, home: string, authorization?: string): Promise<Fetched> {
  const isOwn = (address: URL) => isBelow(home, address.href)
  let address = start
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response: Response = await sendRequest(address, {
      redirect: 'manual',
      signal: AbortSignal.timeout(TIMEOUT_MS),
      headers: isOwn(address) && authorization ? { Authorization: authorization } : {},
    })
    const isMoved = response.status >= 300 && response.status < 400
    const next = isMoved ? response.headers.get('location') : null
    if (next) {
      await response.body?.cancel()
      address = new URL(next, address)
      if (!isOwn(address) && (address.protocol !== 'https:' || isLoopback(address.host))) break
      continue
    }
    if (!response.ok) throw new Error(`The forge doesn't give this file (${response.status}).`)
    const contentType = response.headers.get('content-type') ?? 'application/octet-stream'
    return { contentType, data: await readAtMost(response) }
  }
  throw new Error('This picture lies outside of the forge.')
}

/**
 * Downloads a file that is attached to a comment. Its address may have been written by a stranger, so only the project's own
 * forge is allowed.
 */
export async function fetchAttachment(
  reader: PullReader,
  accounts: ForgeAccounts,
  { cwd, url }: { cwd: string; url: string },
): Promise<{ contentType: string; dataBase64: string }> {
  const { repo } = await reader.require(cwd)
  const home = webBase(repo)
  const address = URL.canParse(url) ? new URL(url) : null
  const isOwn = address && isBelow(home, address.href)
  const isStored =
    isDefaultForgeRef(repo) && address?.protocol === 'https:' && GITHUB_HOSTS.includes(address.host)
  if (!address || (!isOwn && !isStored)) throw new Error('This picture lies outside of the forge.')
  const login = await accounts.gitLogin(repo)
  const { contentType, data } = await fetchFile(
    address,
    home,
    login ? authorize(repo, login.token) : undefined,
  )
  return { contentType, dataBase64: data.toString('base64') }
}

export async function readUpload(file: { path: string | null; dataBase64: string | null }): Promise<Buffer> {
  if (!file.path) return Buffer.from(file.dataBase64 ?? '', 'base64')
  if (!isAbsolute(file.path)) throw new Error('This file has no whole path.')
  const data = await readPlainFile(file.path, MAX_UPLOAD)
  if (!data) throw new Error('This file is larger than the 100 MB upload limit.')
  return data
}

/** Downloads the picture of a repository's owner. Null if there is none. */
export async function fetchOwnerPicture(reader: PullReader, cwd: string): Promise<Buffer | null> {
  const place = await reader.find(cwd)
  const address = await place?.forge.ownerPicture(place.repo.repoFullName)
  if (!place || !address) return null
  // No token is sent, because pictures are on other hosts and need no login.
  return (await fetchFile(new URL(address), webBase(place.repo))).data
}
