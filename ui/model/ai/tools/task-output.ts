// What a command that goes on in the background has written, and what is said of it in a few words.
import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'

export const MAX_OUTPUT_BYTES = 262_144
const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/** The end of an output that has grown too long to show, from a whole character on. */
export function keepOutputTail(text: string): string {
  if (text.length * 3 <= MAX_OUTPUT_BYTES) return text
  const bytes = encoder.encode(text)
  let start = bytes.length - MAX_OUTPUT_BYTES
  if (start <= 0) return text
  while ((bytes[start]! & 0b1100_0000) === 0b1000_0000) start++
  return decoder.decode(bytes.subarray(start))
}

/** How much of the beginning of `tail` the text ends with already. */
function overlapLength(text: string, tail: string): number {
  // For each place in the tail, how much of its beginning ends there: so no character is looked at again.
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
/** Adds what the newest output brings; null when the two don't touch, so that something between them is missing. */
export function mergeTaskOutput(text: string, tail: string): string | null {
  if (!tail || text.endsWith(tail)) return keepOutputTail(text)
  const known = overlapLength(text, tail)
  return known || !text ? keepOutputTail(text + tail.slice(known)) : null
}

/** Where a server listens, else the last line. */
export function backgroundTaskShortLabel({ outputTail }: Pick<AiBackgroundTask, 'outputTail'>): string {
  const text = outputTail?.trim()
  if (!text) return ''
  const port = [...text.matchAll(/:(\d{4,5})\b/g)].at(-1)
  if (port) return `:${port[1]}`
  const line = text.split('\n').at(-1)!.trim()
  return /^run\s+\d+/i.exec(line)?.[0] ?? line.slice(0, 80)
}

export function backgroundTaskStatusText(task: AiBackgroundTask): string {
  const { exitCode, state, summary } = task
  const code = typeof exitCode === 'number' ? `Exit code ${exitCode}` : null
  const ended = state === 'failed' ? 'Failed' : 'Completed'
  const word = state === 'stopped' ? 'Stopped' : state === 'unknown' ? 'Ended with the app' : !code && ended
  return [word, code, summary].filter(Boolean).join(' · ')
}
