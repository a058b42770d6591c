/**
 * Gives the page a function that highlights code in a worker, and defines the messages between the
 * two. A request is posted with an id, and its promise waits in a map until the reply with the
 * same id settles it. If the worker can't start or reports an error event, the client changes to
 * the fallback for good, and the fallback also answers the requests still waiting.
 */
export interface HighlightRequest {
  id: number
  text: string
  lang: string | null
}
export interface HighlightReply {
  id: number
  /** The HTML of each line; null if the language can't be highlighted. */
  lines: string[] | null
  /** The request failed, but may succeed later. */
  isFailed?: true
}

export type Highlight = (text: string, lang: string) => Promise<string[] | null>
type HighlightWorker = Pick<Worker, 'addEventListener' | 'postMessage' | 'terminate'>

/** Highlights in a worker, which starts on demand. Without workers, `fallback` runs in the page. */
export function createHighlighterWorkerClient(options: {
  spawn: () => HighlightWorker
  fallback: Highlight
}): {
  highlight: Highlight
} {
  const { spawn, fallback } = options
  interface Pending {
    text: string
    lang: string
    resolve: (lines: string[] | null) => void
    reject: (error: unknown) => void
  }
  // Keeps the text and language too, so that `fail` can repeat the request with the fallback.
  const pending = new Map<number, Pending>()
  let worker: HighlightWorker | null = null
  let isBroken = false
  let lastId = 0

  function fail(): void {
    isBroken = true
    worker?.terminate()
    worker = null
    // Copied before clearing, so that the map is empty when the fallback starts and no request is
    // answered twice.
    const open = [...pending.values()]
    pending.clear()
    for (const { text, lang, resolve, reject } of open) fallback(text, lang).then(resolve, reject)
  }
  function start(): HighlightWorker | null {
    // After a failure `worker` is null, so callers get null and use the fallback.
    if (isBroken || worker) return worker
    try {
      worker = spawn()
    } catch {
      isBroken = true
      return null
    }
    worker.addEventListener('message', event => {
      const { id, lines, isFailed } = (event as MessageEvent<HighlightReply>).data
      const asked = pending.get(id)
      pending.delete(id)
      // A reply without a waiting request is ignored. A failed request rejects alone; the worker
      // stays in use.
      if (isFailed) asked?.reject(new Error(`Could not highlight ${asked.lang}.`))
      else asked?.resolve(lines)
    })
    worker.addEventListener('error', fail)
    worker.addEventListener('messageerror', fail)
    return worker
  }

  return {
    highlight(text, lang) {
      const running = start()
      if (!running) return fallback(text, lang)
      const id = ++lastId
      const request: HighlightRequest = { id, text, lang }
      return new Promise((resolve, reject) => {
        pending.set(id, { text, lang, resolve, reject })
        running.postMessage(request)
      })
    },
  }
}
