import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { decodeBase64 } from '@/model/terminals/base64.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

const EVERY_MS = 700
/** Delays after consecutive failures; the last one is repeated. */
const RETRY_MS = [1000, 2000, 5000, 10_000]

/** A longer log is read again from the start, which only returns its end. */
const MAX_TEXT = 4 * 1024 * 1024

/** Position up to which a log was read. */
interface Seen {
  epoch: number
  offset: number
  decoder: TextDecoder
}

export function useStepTerminalLog(options: {
  terminalKey: () => string | null
  fallbackText: () => string
  isLive: () => boolean
  onError: (error: unknown) => void
}): Readonly<Ref<string>> {
  const { fallbackText, isLive, onError, terminalKey } = options
  const text = ref('')
  /** Increases with each new key, so that older reads are dropped. */
  let generation = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function read(key: string, own: number, seen: Seen | null, failures = 0): Promise<void> {
    const wasLive = isLive()
    const began = performance.now()
    let next = seen
    try {
      const after = seen ? { epoch: seen.epoch, offset: seen.offset } : undefined
      const {
        epoch,
        seedBase64,
        seedEndOffset: offset,
      } = await invokeBackend('read_terminal_log', {
        key,
        after,
      })
      if (own !== generation) return
      const bytes = decodeBase64(seedBase64)
      const goesOn = seen?.epoch === epoch && seen.offset + bytes.length === offset
      // The last character may be incomplete, so the decoder is kept.
      const decoder = goesOn ? seen.decoder : new TextDecoder()
      const more = decoder.decode(bytes, { stream: true })
      if (!goesOn) text.value = more
      else if (more) text.value += more
      next = text.value.length > MAX_TEXT ? null : { epoch, offset, decoder }
    } catch (error) {
      if (own !== generation) return
      onError(error)
      const wait = RETRY_MS[failures] ?? RETRY_MS.at(-1)
      timer = setTimeout(() => void read(key, own, seen, failures + 1), wait)
      return
    }
    // Reads once more after the end, to get the last lines.
    if (!wasLive) return
    // Long logs are slow to read, so they are polled less often.
    const wait = Math.max(EVERY_MS, 5 * (performance.now() - began))
    timer = setTimeout(() => void read(key, own, next), wait)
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
      if (key && hasBackend()) void read(key, generation, null)
    },
    { immediate: true },
  )
  onScopeDispose(stop)
  return readonly(text)
}
