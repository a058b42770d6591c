/**
 * Finds references such as `task#12` in a text and splits the text at those that name a known
 * task. `start` and `end` are offsets in the text, in ascending order without overlaps, so the
 * splitter can cut it in one pass from left to right.
 */
export interface TaskReference {
  start: number
  /** Index after the last character. */
  end: number
  number: number
}

export function findTaskReferences(text: string, { allowBare = false } = {}): TaskReference[] {
  if (!text.includes('#')) return []
  // Takes up to seven digits without a leading zero. The lookbehind rejects `mytask#12` and a
  // `#12` that follows a slash, as in a URL.
  return [...text.matchAll(/(?<![\w./])(task)?#([1-9]\d{0,6})\b/gi)].flatMap(match =>
    match[1] || allowBare
      ? [{ start: match.index, end: match.index + match[0].length, number: Number(match[2]) }]
      : [],
  )
}

export type TaskTextSegment<T> = { kind: 'text'; value: string } | { kind: 'task'; text: string; task: T }

/** Splits a text at its task references. Numbers that `resolve` doesn't know stay text. */
export function splitTaskReferences<T>(
  text: string,
  resolve: (number: number) => T | null,
  options?: { allowBare?: boolean },
): TaskTextSegment<T>[] {
  const segments: TaskTextSegment<T>[] = []
  let done = 0
  for (const { end, number, start } of findTaskReferences(text, options)) {
    const task = resolve(number)
    // `done` stays where it is, so an unknown reference becomes part of the next text segment.
    if (!task) continue
    if (start > done) segments.push({ kind: 'text', value: text.slice(done, start) })
    segments.push({ kind: 'task', text: text.slice(start, end), task })
    done = end
  }
  if (done < text.length || !segments.length) segments.push({ kind: 'text', value: text.slice(done) })
  return segments
}
