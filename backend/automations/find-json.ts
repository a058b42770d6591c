/** Returns where the list or object ends that begins at `start`. Brackets in strings don't count. */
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
export function findJson(answer: string): unknown {
  // Tries only the first brackets, because each may need a search through the whole text.
  for (const start of [...answer.matchAll(/[[{]/g)].slice(0, 100)) {
    const end = findEnd(answer, start.index)
    if (end < 0) continue
    try {
      return JSON.parse(answer.slice(start.index, end)) as unknown
    } catch {
      // This was an ordinary bracket in the text, as in "[1]: …" or "{name}".
    }
  }
  return undefined
}
