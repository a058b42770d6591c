import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { decodeBase64 } from '@/model/terminals/base64.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

const EVERY_MS = 700
/** Delays before reading again after the first failure, the second and so on. The last one applies to all further ones. */
const RETRY_MS = [1000, 2000, 5000, 10_000]

/** If a log becomes longer than this, it is read anew. The backend then returns only its last part. */
const MAX_TEXT = 4 * 1024 * 1024

/** How far a log was read, for continuing from there. */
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
  /** Incremented when another log is shown, so that the results of older reads are ignored. */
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
      // Keep the decoder between reads. The last character of one may be incomplete, and continue in the next.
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
    // Read once more after the step has ended, to get the last lines.
    if (!wasLive) return
    // Reading a long log is slow, so do it less often.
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
