import { changeOf } from './text-change.ts'

/** The text typed after `sent`, which was submitted meanwhile. */
export const withoutSent = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : text
/** The draft once its `sent` part was accepted or refused. A refused part stays above the text typed since. */
export function settleSent(draft: string, sent: string, isTaken: boolean): string {
  const next = withoutSent(draft, sent)
  if (isTaken) return next
  return next && next !== draft ? `${sent.trimEnd()}\n\n${next}` : draft
}
const APART = '\n\n'
/** Joins two texts one below the other, unless one contains the beginning of the other. */
function joinWritten(first: string, second: string): string {
  if (second.startsWith(first)) return second
  return first.startsWith(second) ? first : `${first}${APART}${second}`
}
/**
 * Merges the current text `stands` with `written`, which was edited elsewhere meanwhile. Changes in the same place are kept one
 * below the other.
 */
export function mergeWritten(before: string, stands: string, written: string): string {
  // The text was sent meanwhile, so only what follows it is new.
  if (!stands) return withoutSent(written, before)
  const [theirs, own] = [changeOf(before, stands), changeOf(before, written)]
  const isBehind = own.from >= theirs.to
  if (isBehind && own.to <= theirs.from) {
    // If one side has added text below, that text stays below, even if the other side has continued above it.
    const texts = theirs.text.startsWith(APART) ? [own.text, theirs.text] : [theirs.text, own.text]
    const text = texts[1]!.startsWith(APART) ? texts.join('') : joinWritten(texts[0]!, texts[1]!)
    return before.slice(0, own.from) + text + before.slice(own.to)
  }
  if (!isBehind && own.to > theirs.from) return joinWritten(stands, written)
  const moved = isBehind ? stands.length - before.length : 0
  return stands.slice(0, own.from + moved) + own.text + stands.slice(own.to + moved)
}
