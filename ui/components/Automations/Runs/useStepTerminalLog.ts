import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { decodeBase64 } from '@/model/terminals/base64.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

const EVERY_MS = 700
/** After each failure in a row; the last holds from then on. */
const RETRY_MS = [1000, 2000, 5000, 10_000]

/** What a terminal has printed; read again and again while it `isLive`. */
export function useStepTerminalLog(options: {
  terminalKey: () => string | null
  fallbackText: () => string
  isLive: () => boolean
  onError: (error: unknown) => void
}): Readonly<Ref<string>> {
  const { fallbackText, isLive, onError, terminalKey } = options
  const text = ref('')
  /** Another key begins a new one; what an older one still reads no longer counts. */
  let generation = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function read(key: string, own: number, seen: string, failures = 0): Promise<void> {
    const wasLive = isLive()
    const began = performance.now()
    let state = seen
    try {
      const { epoch, seedBase64, seedEndOffset } = await invokeBackend('read_terminal_log', { key })
      if (own !== generation) return
      state = `${epoch}:${seedEndOffset}`
      if (state !== seen) text.value = new TextDecoder().decode(decodeBase64(seedBase64))
    } catch (error) {
      if (own !== generation) return
      onError(error)
      const wait = RETRY_MS[failures] ?? RETRY_MS.at(-1)
      timer = setTimeout(() => void read(key, own, seen, failures + 1), wait)
      return
    }
    // Once more after its end: the last lines come with it.
    if (!wasLive) return
    // A long log takes its time each time.
    const wait = Math.max(EVERY_MS, 5 * (performance.now() - began))
    timer = setTimeout(() => void read(key, own, state), wait)
  }
  function stop(): void {
    generation++
    clearTimeout(timer)
  }
  watch(
    [terminalKey, fallbackText],
    ([key, fallback], [before]) => {
      if (key && key === before) return
      stop()
      text.value = key ? '' : fallback
      if (key && hasBackend()) void read(key, generation, '')
    },
    { immediate: true },
  )
  onScopeDispose(stop)
  return readonly(text)
}
