const [MAX, HEAD, TAIL] = [8000, 6000, 2000]

export interface ElidedText {
  text: string
  truncated: boolean
  originalCharCount: number
}

/** Keeps the beginning and the end of a long text, and says between them how much is missing. */
export function elideLongText(text: string): ElidedText {
  const characters = [...text]
  const originalCharCount = characters.length
  if (originalCharCount <= MAX) return { text, truncated: false, originalCharCount }
  const [head, tail] = [characters.slice(0, HEAD).join(''), characters.slice(-TAIL).join('')]
  const marker = `…[${originalCharCount - MAX} characters elided]…`
  return { text: `${head}\n${marker}\n${tail}`, truncated: true, originalCharCount }
}
export const totalContextTextLength = (contexts: readonly { text: string }[]): number =>
  contexts.reduce((sum, { text }) => sum + text.length, 0)
