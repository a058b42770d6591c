/**
 * Longest name of a worktree, in bytes. Programs make sockets in a worktree, and systems allow only some 100 bytes for a socket's
 * path.
 */
const MAX_BYTES = 40

/** Returns the beginning of a text that takes at most so many bytes. */
function cutToBytes(text: string, max: number): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(max))
  return text.slice(0, read)
}

/**
 * Makes a name for a branch or worktree of a title in any language. The name has letters of all alphabets, which git allows. A long
 * one ends with a whole word, unless that would leave little of a title in a language without blanks.
 */
export function nameFromTitle(title: string, maxBytes = MAX_BYTES): string {
  const name = title
    .normalize()
    .toLowerCase()
    // An emoji may end with a variation selector, which is a mark without a letter.
    .replace(/[^\p{L}\p{M}\p{Nd}\s_-]|\p{Variation_Selector}/gu, '')
    .split(/[\s_-]+/)
    .filter(Boolean)
    .join('-')
  const start = cutToBytes(name, maxBytes)
  if (start === name || name[start.length] === '-') return start
  const end = start.lastIndexOf('-')
  return end > start.length / 2 ? start.slice(0, end) : start.replace(/-$/, '')
}
