/*
 * Passes backend events to the artifact pages that are listening, as streams of JSON lines.
 * `publish` turns an event into a line and hands it to the senders stored under that artifact's
 * id. `open` adds such a sender when its stream starts, and removes it again when the request is
 * aborted, the reader cancels or `closeAll` runs. The senders are kept per hub, so `publish` and
 * `open` have to be called on the same hub to meet.
 */
import { isPlainRecord } from '@shared/value-coercers.ts'

const PING_INTERVAL_MS = 25_000

/** Streams an artifact's events to its open pages, one JSON object per line. */
export interface ArtifactEventsHub {
  publish: (event: string, payload: unknown) => void
  subscriberCount: (id: string) => number
  /** `hello` is always the first line; events that happen before it resolves are sent after it. */
  open: (id: string, signal: AbortSignal, hello: Promise<object>) => ReadableStream<Uint8Array>
  /** Ends all streams. Pages reconnect and reload their data. */
  closeAll: () => void
}

/** Converts a backend event into a line of the stream; undefined if it doesn't concern pages. */
function toStreamLine(event: string, payload: unknown): { id: string; line: object } | undefined {
  if (!isPlainRecord(payload) || typeof payload.id !== 'string') return undefined
  const { contentChanged, id, kind, paths, revision, viaDataApi, writer } = payload
  switch (event) {
    case 'library:artifact-data-changed':
      return { id, line: { ...payload, type: 'data' } }
    case 'library:artifact-files-written':
      return { id, line: { type: 'files', revision, paths, writer } }
    case 'library:artifacts-changed':
      if (kind === 'deleted') return { id, line: { type: 'deleted' } }
      // Changes made through the data API are left out here. With `contentChanged: true`, revision
      // 5 gives a `revision` line, but the same event with `viaDataApi: true` gives none.
      return contentChanged === true && viaDataApi !== true
        ? { id, line: { type: 'revision', revision } }
        : undefined
    default:
      return undefined
  }
}

export function createArtifactEventsHub({ pingIntervalMs = PING_INTERVAL_MS } = {}): ArtifactEventsHub {
  const subscribers = new Map<string, Set<(line: object) => void>>()
  const closers = new Set<() => void>()
  const encoder = new TextEncoder()

  return {
    publish(event, payload) {
      if (!subscribers.size) return
      const found = toStreamLine(event, payload)
      if (found) for (const send of subscribers.get(found.id) ?? []) send(found.line)
    },
    subscriberCount: id => subscribers.get(id)?.size ?? 0,
    open(id, signal, hello) {
      let close = () => {}
      return new ReadableStream<Uint8Array>({
        start(controller) {
          let isOpen = true
          const write = (line: object) => {
            if (isOpen) controller.enqueue(encoder.encode(`${JSON.stringify(line)}\n`))
          }
          // The promise chain keeps the order: an event or ping that comes early waits behind
          // `hello`. If `hello` rejects, the later writes are skipped and the stream closes.
          let last = hello.then(write)
          const send = (line: object) => {
            last = last.then(() => write(line))
            last.catch(close)
          }
          const ping = setInterval(() => send({ type: 'ping' }), pingIntervalMs)
          // The timer alone must not keep the process running.
          ping.unref()
          const own = subscribers.get(id) ?? new Set()
          subscribers.set(id, own.add(send))
          close = () => {
            if (!isOpen) return
            isOpen = false
            closers.delete(close)
            clearInterval(ping)
            own.delete(send)
            if (!own.size && subscribers.get(id) === own) subscribers.delete(id)
            signal.removeEventListener('abort', close)
            // After a cancel by the reader the controller is already closed, and closing it again
            // throws.
            try {
              controller.close()
            } catch {}
          }
          closers.add(close)
          last.catch(close)
          // A signal that has already aborted doesn't fire the event again, so a listener alone
          // would leave this stream open.
          if (signal.aborted) close()
          else signal.addEventListener('abort', close)
        },
        // Looks up `close` only when called, because `start` replaces the empty function after
        // this object is built.
        cancel: () => close(),
      })
    },
    closeAll: () => closers.forEach(close => close()),
  }
}
