/** What was written on while the start of it was being sent. */
export const withoutSent = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : text
/** A draft once its start was taken or refused. What follows is the next text, also beside one that stays. */
export function settleSent(draft: string, sent: string, isTaken: boolean): string {
  const next = withoutSent(draft, sent)
  if (isTaken) return next
  return next && next !== draft ? `${sent.trimEnd()}\n\n${next}` : draft
}
/** What stands there and what was written meanwhile elsewhere: one below the other, unless one goes on with the other. */
export function joinWritten(stands: string, written: string): string {
  if (written.startsWith(stands)) return written
  return stands.startsWith(written) ? stands : `${stands.trimEnd()}\n\n${written}`
}
