import { onScopeDispose, reactive } from 'vue'

const TIME_LIMIT_MS = 500

/**
 * Whether a text has the format that an agent asks for. Until the answer is there, and when it takes too long, the text
 * counts as right.
 */
export function usePatternCheck(): (pattern: string, text: string) => boolean {
  const known = reactive(new Map<string, boolean>())
  let worker: Worker | null = null
  let next = 0

  function stop(): void {
    worker?.terminate()
    worker = null
  }
  function check(key: string, pattern: string, text: string): void {
    worker ??= new Worker(new URL('./pattern-worker.ts', import.meta.url), { type: 'module' })
    const id = next++
    const timer = setTimeout(stop, TIME_LIMIT_MS)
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
        check(key, pattern, text)
      })
    }
    return fits ?? true
  }
}
