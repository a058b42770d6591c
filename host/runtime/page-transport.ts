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
  | { id: number; error: string }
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
    if ('error' in message) request?.reject(new Error(message.error))
    else request?.resolve(message.result)
  }

  // Each frame: its length in four bytes, then its JSON text.
  async function listen(): Promise<void> {
    const response = await fetch(`${busUrl}?page=${page}&from=${taken}`, { cache: 'no-store' })
    if (response.status === 410) return location.reload()
    const reader = response.body!.getReader()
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
        const length = new DataView(buffer.buffer, start, 4).getUint32(0)
        if (end - start < 4 + length) break
        const text = decoder.decode(buffer.subarray(start + 4, start + 4 + length))
        start += 4 + length
        taken++
        take(JSON.parse(text) as HostPost)
      }
    }
  }
  void (async () => {
    for (;;) {
      try {
        await listen()
      } catch {
        // The connection broke; the host still has what we haven't taken.
      }
      await new Promise(resolve => setTimeout(resolve, 100))
    }
  })()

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

/** Also handed over as source text: what every window's page gets besides its bridge. */
export function preparePage(report: (channel: string, ...args: unknown[]) => void): void {
  // The interface kit writes its styles with innerHTML, which the isolated form allows only through a policy.
  const { trustedTypes } = window as unknown as {
    trustedTypes?: { defaultPolicy: unknown; createPolicy: (name: string, rules: object) => void }
  }
  const same = (text: string) => text
  if (trustedTypes && !trustedTypes.defaultPolicy)
    trustedTypes.createPolicy('default', { createHTML: same, createScript: same, createScriptURL: same })

  // What the page leaves alone would act on the browser: close the window, open a tab, reload, print, zoom.
  const editing = new Set(['a', 'c', 'v', 'x', 'z', 'y'])
  addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, altKey } = event
    const command = (ctrlKey || metaKey) && !(key.length === 1 && editing.has(key.toLowerCase()) && !altKey)
    const moves =
      /^(Arrow(Up|Down)|Home|End|Backspace|Delete|Enter|Tab)$/.test(key) && !altKey && key !== 'Tab'
    const wordMove = /^Arrow(Left|Right)$/.test(key) && !altKey
    const alone = /^F([1-9]|1[0-2])$/.test(key) || (altKey && /^(Arrow(Left|Right)|Home)$/.test(key))
    if (alone || (command && !moves && !wordMove)) event.preventDefault()
  })
  // The browser's own menu helps where text is edited or selected; elsewhere it offers what isn't ours.
  addEventListener('contextmenu', event => {
    const target = event.composedPath()[0]
    const edits = target instanceof Element && target.closest('input, textarea, [contenteditable="true"]')
    if (!edits && !getSelection()?.toString()) event.preventDefault()
  })
  // Ctrl with the wheel would zoom the browser's own way.
  addEventListener('wheel', event => event.ctrlKey && event.preventDefault(), { passive: false })
  // A file dropped beside every target would replace the page.
  for (const type of ['dragover', 'drop'])
    addEventListener(type, event => {
      if (!event.defaultPrevented) event.preventDefault()
    })

  const foreign = (url: string) => /^(https?|mailto):/i.test(url) && new URL(url).origin !== location.origin
  addEventListener('click', event => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (!link || event.defaultPrevented || !foreign(link.href)) return
    event.preventDefault()
    report('runtime:openUrl', link.href)
  })
  window.open = url => {
    if (url && foreign(String(url))) report('runtime:openUrl', String(url))
    return null
  }

  addEventListener('focus', () => report('runtime:focus', true))
  addEventListener('blur', () => report('runtime:focus', false))
  addEventListener('resize', () => report('runtime:resize'))
}
