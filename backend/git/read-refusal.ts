import { stripVTControlCharacters } from 'node:util'
import type { Failure } from '@shared/errors.ts'

/** Numbers of lines in a message. If the last paragraphs are shorter, the reason may stand above them, behind the progress. */
const [MIN_LINES, MAX_LINES] = [7, 12]
/** Longest transcript, in characters. A hook may print megabytes, and its end matters most. */
const MAX_TRANSCRIPT = 200_000

/** Git's advice below the hook's output when a merge isn't committed. Left out, because Orvo does that by itself. */
const GIT_ADDS = /^Not committing merge; use 'git commit' to complete the merge\.$/

/**
 * Reads why a hook, or another program that git started, refused something. Whatever the program, it reports its progress first
 * and the reason last. So the message is the end of the output: as many of its last paragraphs as fit whole.
 */
export function readRefusal(output: string): Required<Pick<Failure, 'message' | 'transcript'>> {
  const text = stripVTControlCharacters(output)
    .split('\n')
    // A line that is drawn again and again, such as a progress bar, ends up as its last state.
    .map(line => line.trimEnd().replace(/^.*\r/, ''))
    .filter(line => !GIT_ADDS.test(line))
    .join('\n')
    .trim()
  const paragraphs = text.split(/\n{2,}/).map(paragraph => paragraph.split('\n'))
  const end: string[] = []
  while (paragraphs.length && end.length + paragraphs.at(-1)!.length <= MAX_LINES)
    end.unshift(...paragraphs.pop()!)
  const missing = MIN_LINES - end.length
  if (missing > 0) end.unshift(...(paragraphs.at(-1)?.slice(-missing) ?? []))
  const message = end.join('\n')
  return { message, transcript: text.slice(-MAX_TRANSCRIPT) }
}
