/** Texts with more characters than this are shortened in the middle. */
export const ELISION_THRESHOLD = 8000
const HEAD = 6000
const TAIL = 2000

/** Shortens a long text in the middle. Code points are counted, so that no emoji is cut in half. */
export function elideLongText(text: string): {
  text: string
  truncated: boolean
  originalCharCount: number
} {
  const characters = [...text]
  const originalCharCount = characters.length
  if (originalCharCount <= ELISION_THRESHOLD) return { text, truncated: false, originalCharCount }
  const [head, tail] = [characters.slice(0, HEAD), characters.slice(-TAIL)].map(part => part.join(''))
  const elided = `\n…[${originalCharCount - ELISION_THRESHOLD} characters elided]…\n`
  return { text: head + elided + tail, truncated: true, originalCharCount }
}
export function totalContextTextLength(contexts: readonly { text: string }[]): number {
  return contexts.reduce((sum, { text }) => sum + text.length, 0)
}
