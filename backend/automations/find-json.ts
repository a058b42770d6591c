/** Where the list or object that begins at `start` ends; braces in its texts don't count. */
function findEnd(text: string, start: number): number {
  let depth = 0
  const tokens = /"(?:\\.|[^"\\])*"|[[\]{}]/gs
  tokens.lastIndex = start
  for (let token = tokens.exec(text); token; token = tokens.exec(text)) {
    if (token[0] === '{' || token[0] === '[') depth++
    else if (token[0].length === 1 && --depth === 0) return tokens.lastIndex
  }
  return -1
}
/** The first list or object in JSON that an answer holds, whatever is said before and after it. */
export function findJson(answer: string): unknown {
  // More brackets that begin nothing would take too long.
  for (const start of [...answer.matchAll(/[[{]/g)].slice(0, 100)) {
    const end = findEnd(answer, start.index)
    if (end < 0) continue
    try {
      return JSON.parse(answer.slice(start.index, end)) as unknown
    } catch {
      // A bracket of the text, as in "[1]: …" or "{name}".
    }
  }
  return undefined
}
