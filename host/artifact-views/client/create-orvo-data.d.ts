/*
 * Types what the tests use of the page's data client; the object that the script returns also has
 * `batch`, `files` and `clientId`.
 */
import type createOrvoStream from './create-orvo-stream.js'

interface Collection {
  query: (query?: object) => Promise<{ docs: unknown[]; next: string | null }>
  subscribe: (callback: (docs: unknown[]) => void, query?: object) => () => void
}
export default function createOrvoData(
  scope: typeof globalThis,
  createStream: typeof createOrvoStream,
): {
  collection: (name: string) => Collection
  onChange: (listener: (event: object) => void) => () => void
}
