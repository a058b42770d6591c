import { sendRequest } from '../../network.ts'

/**
 * Fetches a file and returns its parts as they arrive. Throws once there are more than `maxBytes`: an answer without end would
 * otherwise fill the memory or the disk.
 */
export async function* fetchLimited(
  address: string,
  maxBytes: number,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array, void> {
  // Some servers would otherwise have an archive unpacked on arrival, and its checksum would be another one.
  const response = await sendRequest(address, { signal, headers: { 'accept-encoding': 'identity' } })
  if (!response.ok || !response.body) throw new Error(`the server answered with ${response.status}`)
  if (new URL(response.url).protocol !== new URL(address).protocol)
    throw new Error('the server led to an address that isn’t safe')
  let left = maxBytes
  for await (const part of response.body as unknown as AsyncIterable<Uint8Array>) {
    left -= part.length
    if (left < 0) throw new Error(`it is longer than ${maxBytes / 1_000_000} MB`)
    yield part
  }
}
/** Fetches a text within the time that a small file needs. */
export async function fetchText(address: string, maxBytes: number): Promise<string> {
  const parts: Uint8Array[] = []
  for await (const part of fetchLimited(address, maxBytes, AbortSignal.timeout(30_000))) parts.push(part)
  return Buffer.concat(parts).toString()
}
