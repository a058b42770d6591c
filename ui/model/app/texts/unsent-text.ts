/** What was written on while the start of it was being sent. */
export const withoutSent = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : text
/** A draft once its start was taken or refused. What follows is the next text, also beside one that stays. */
export function settleSent(draft: string, sent: string, isTaken: boolean): string {
  const next = withoutSent(draft, sent)
  if (isTaken) return next
  return next && next !== draft ? `${sent.trimEnd()}\n\n${next}` : draft
}
const APART = '\n\n'
/** Two texts below each other, unless one goes on with the other. */
function joinWritten(first: string, second: string): string {
  if (second.startsWith(first)) return second
  return first.startsWith(second) ? first : `${first}${APART}${second}`
}
/** Which piece was replaced, and by what. */
function changeOf(before: string, after: string): { from: number; to: number; text: string } {
  const longest = Math.min(before.length, after.length)
  let from = 0
  while (from < longest && before[from] === after[from]) from++
  let rest = 0
  while (rest < longest - from && before.at(-1 - rest) === after.at(-1 - rest)) rest++
  return { from, to: before.length - rest, text: after.slice(from, after.length - rest) }
}
/** What stands there now and what was written meanwhile elsewhere: both changes, or both texts where they are at one place. */
export function mergeWritten(before: string, stands: string, written: string): string {
  // It was sent, and what follows is the next text.
  if (!stands) return withoutSent(written, before)
  const [theirs, own] = [changeOf(before, stands), changeOf(before, written)]
  const isBehind = own.from >= theirs.to
  if (isBehind && own.to <= theirs.from) {
    // What was put below the text once stays there while somebody writes on above.
    const texts = theirs.text.startsWith(APART) ? [own.text, theirs.text] : [theirs.text, own.text]
    const text = texts[1]!.startsWith(APART) ? texts.join('') : joinWritten(texts[0]!, texts[1]!)
    return before.slice(0, own.from) + text + before.slice(own.to)
  }
  if (!isBehind && own.to > theirs.from) return joinWritten(stands, written)
  const moved = isBehind ? stands.length - before.length : 0
  return stands.slice(0, own.from + moved) + own.text + stands.slice(own.to + moved)
}
