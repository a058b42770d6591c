/** The changed range of `before` and the text that replaces it. */
export function changeOf(before: string, after: string): { from: number; to: number; text: string } {
  const longest = Math.min(before.length, after.length)
  let from = 0
  while (from < longest && before[from] === after[from]) from++
  let rest = 0
  while (rest < longest - from && before.at(-1 - rest) === after.at(-1 - rest)) rest++
  return { from, to: before.length - rest, text: after.slice(from, after.length - rest) }
}
