import { onScopeDispose, reactive } from 'vue'

const TIME_LIMIT_MS = 500

/**
 * Checks texts against a regular expression from an agent. A text counts as valid until the result is there, and if the check
 * takes too long.
 */
export function usePatternCheck(): (pattern: string, text: string) => boolean {
  const known = reactive(new Map<string, boolean>())
  let checker: Promise<Worker> | null = null
  let next = 0

  /** Resolves when the worker is running. Starting it may take longer than a check is allowed to. */
  const start = () =>
    new Promise<Worker>(resolve => {
      const worker = new Worker(new URL('./pattern-worker.ts', import.meta.url), { type: 'module' })
      worker.addEventListener('message', () => resolve(worker), { once: true })
    })
  function stop(): void {
    void checker?.then(worker => worker.terminate())
    checker = null
  }
  async function check(key: string, pattern: string, text: string): Promise<void> {
    const own = (checker ??= start())
    const worker = await own
    const id = next++
    const timer = setTimeout(() => own === checker && stop(), TIME_LIMIT_MS)
    worker.addEventListener('message', ({ data }: MessageEvent<{ id: number; fits: boolean }>) => {
      if (data.id !== id) return
      clearTimeout(timer)
      known.set(key, data.fits)
    })
    worker.postMessage({ id, pattern, text })
  }
  onScopeDispose(stop)
  return (pattern, text) => {
    const key = `${pattern}\0${text}`
    const fits = known.get(key)
    if (fits === undefined) {
      queueMicrotask(() => {
        if (known.has(key)) return
        known.set(key, true)
        void check(key, pattern, text)
      })
    }
    return fits ?? true
  }
}
