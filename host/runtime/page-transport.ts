import type { FailedReply } from '@shared/errors.ts'
import type { PageTransport } from './types.ts'

/** Message from the page to the host. */
export interface PagePost {
  /** Identifies the document, which changes with each reload. */
  page: string
  id?: number
  channel: string
  args: unknown[]
}
/** Message from the host to the page, in order. */
export type HostPost =
  | { id: number; result?: unknown }
  | ({ id: number } & FailedReply)
  | { channel: string; args: unknown[] }

/** Runs in the page before its own scripts. Passed as source text, so it can't use anything from outside. */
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
    if ('error' in message) {
      const { error, reason, transcript } = message
      request?.reject(Object.assign(new Error(error), { reason, transcript }))
    } else request?.resolve(message.result)
  }

  // Waits until the caller has handled its result before later events are delivered, or the older result would overwrite them.
  const turn = new MessageChannel()
  const untilHeard = () =>
    new Promise(resolve => {
      turn.port1.onmessage = resolve
      turn.port2.postMessage(null)
    })

  // Format as in `encodeFrame`: length, then JSON text; with binary data also the text's length, and the bytes at the end.
  async function listen(): Promise<void> {
    const response = await fetch(`${busUrl}?page=${page}&from=${taken}`, { cache: 'no-store' })
    // The host has dropped messages that this page lacks, so it must reload.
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
  // The message stream is opened a moment later, as the page's own scripts are requested first.
  setTimeout(async () => {
    for (;;) {
      try {
        await listen()
      } catch {
        // The connection broke. The host still has the messages that weren't received.
      }
      await new Promise(resolve => setTimeout(resolve, 100))
    }
  })

  // Lets the host ask the browser for the path of a file.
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
