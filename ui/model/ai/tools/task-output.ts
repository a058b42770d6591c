import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'

export const MAX_OUTPUT_BYTES = 262_144
const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/** The last `MAX_OUTPUT_BYTES` of an output, starting at a whole character. */
export function keepOutputTail(text: string): string {
  if (text.length * 3 <= MAX_OUTPUT_BYTES) return text
  const bytes = encoder.encode(text)
  let start = bytes.length - MAX_OUTPUT_BYTES
  if (start <= 0) return text
  while ((bytes[start]! & 0b1100_0000) === 0b1000_0000) start++
  return decoder.decode(bytes.subarray(start))
}

/** The length of the longest end of `text` that `tail` begins with. */
function overlapLength(text: string, tail: string): number {
  // Failure table of the Knuth-Morris-Pratt algorithm, so that long outputs are compared in linear time.
  const ending = new Uint32Array(tail.length)
  const grow = (length: number, char: string | undefined): number => {
    while (length && (length === tail.length || tail[length] !== char)) length = ending[length - 1]!
    return tail[length] === char ? length + 1 : length
  }
  for (let i = 1; i < tail.length; i++) ending[i] = grow(ending[i - 1]!, tail[i])
  let length = 0
  for (let i = Math.max(0, text.length - tail.length); i < text.length; i++) length = grow(length, text[i])
  return length
}
/** Appends the new part of the latest output. Null when the two don't overlap, because something between them is missing. */
export function mergeTaskOutput(text: string, tail: string): string | null {
  if (!tail || text.endsWith(tail)) return keepOutputTail(text)
  const known = overlapLength(text, tail)
  return known || !text ? keepOutputTail(text + tail.slice(known)) : null
}

/** The port that a server listens on, else the last line of the output. */
export function backgroundTaskShortLabel({ outputTail }: Pick<AiBackgroundTask, 'outputTail'>): string {
  const text = outputTail?.trim()
  if (!text) return ''
  const port = [...text.matchAll(/:(\d{4,5})\b/g)].at(-1)
  if (port) return `:${port[1]}`
  const line = text.split('\n').at(-1)!.trim()
  return /^run\s+\d+/i.exec(line)?.[0] ?? line.slice(0, 80)
}

export function backgroundTaskStatusText(task: AiBackgroundTask): string {
  const { endedAtMs, exitCode, state, summary } = task
  const code = typeof exitCode === 'number' ? `Exit code ${exitCode}` : null
  const ended = state === 'failed' ? 'Failed' : 'Completed'
  const unknown = endedAtMs ? 'Ended' : 'Ended with the app'
  const word = state === 'stopped' ? 'Stopped' : state === 'unknown' ? unknown : !code && ended
  return [word, code, summary].filter(Boolean).join(' · ')
}
