import type { FailureReason } from '@shared/errors.ts'
import type { PageTransport } from './types.ts'

/** What the page posts to the host. */
export interface PagePost {
  /** Tells one document from the next. */
  page: string
  id?: number
  channel: string
  args: unknown[]
}
/** What the host sends to the page, in order. */
export type HostPost =
  | { id: number; result?: unknown }
  | { id: number; error: string; reason?: FailureReason }
  | { channel: string; args: unknown[] }

/**
 * Runs in the page, before its own scripts: it is handed over as source text, so nothing outside this function can be
 * used in it.
 */
export function openPageTransport(post: (text: string) => void, busUrl: string): PageTransport {
  const page = crypto.randomUUID()
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const listeners = new Map<string, Set<(...args: never[]) => void>>()
  const files = new Map<number, File>()
  let lastId = 0
  let taken = 0

  function take(message: HostPost): void {
    if ('channel' in message) {
      for (const listener of new Set(listeners.get(message.channel))) {
        try {
          listener(...(message.args as never[]))
        } catch (error) {
          console.error(`A listener of ${message.channel} failed:`, error)
        }
      }
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if ('error' in message)
      request?.reject(Object.assign(new Error(message.error), { reason: message.reason }))
    else request?.resolve(message.result)
  }

  // Whoever asked has the answer before the page hears what came after it: else what is older would win.
  const turn = new MessageChannel()
  const untilHeard = () =>
    new Promise(resolve => {
      turn.port1.onmessage = resolve
      turn.port2.postMessage(null)
    })

  // Each frame: its length in four bytes, then its JSON text. With the top bit set, the length of the text comes before it
  // and bytes behind it: the last argument.
  async function listen(): Promise<void> {
    const response = await fetch(`${busUrl}?page=${page}&from=${taken}`, { cache: 'no-store' })
    // The host no longer has all that we lack: only a fresh page is whole again.
    if (response.status === 410) return location.reload()
    if (!response.ok || !response.body) return
    const reader = response.body.getReader()
    const decoder = new TextDecoder()
    let buffer = new Uint8Array(1 << 16)
    let start = 0
    let end = 0
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      if (end + value.length > buffer.length) {
        const kept = buffer.subarray(start, end)
        const roomy =
          kept.length + value.length > buffer.length
            ? new Uint8Array((kept.length + value.length) * 2)
            : buffer
        if (roomy === buffer) buffer.copyWithin(0, start, end)
        else roomy.set(kept)
        buffer = roomy
        end -= start
        start = 0
      }
      buffer.set(value, end)
      end += value.length
      while (end - start >= 4) {
        const view = new DataView(buffer.buffer, start, end - start)
        const length = view.getUint32(0) & 0x7fff_ffff
        if (end - start < 4 + length) break
        const hasBytes = view.getUint8(0) > 127
        const from = start + (hasBytes ? 8 : 4)
        start += 4 + length
        const behind = hasBytes ? from + view.getUint32(4) : start
        const message = JSON.parse(decoder.decode(buffer.subarray(from, behind))) as HostPost
        if (hasBytes && 'channel' in message) message.args.push(buffer.slice(behind, start))
        taken++
        take(message)
        if (!('channel' in message)) await untilHeard()
      }
    }
  }
  // Not at once: the page's scripts are asked for as soon as this one has run.
  setTimeout(async () => {
    for (;;) {
      try {
        await listen()
      } catch {
        // The connection broke; the host still has what we haven't taken.
      }
      await new Promise(resolve => setTimeout(resolve, 100))
    }
  })

  // The host asks the browser for the path of the file that lies here.
  Object.defineProperty(window, Symbol.for('orvo.files'), { value: files })

  function request(channel: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++lastId
      waiting.set(id, { resolve, reject })
      post(JSON.stringify({ page, id, channel, args }))
    })
  }
  return {
    request,
    send: (channel, ...args) => post(JSON.stringify({ page, channel, args })),
    on(channel, listener) {
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(listener))
      return () => all.delete(listener)
    },
    async filePath(file) {
      const slot = ++lastId
      files.set(slot, file)
      try {
        return (await request('runtime:filePath', slot)) as string | null
      } finally {
        files.delete(slot)
      }
    },
  }
}
