/** What was written on while the start of it was being sent. */
export const withoutSent = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : text
/** A draft once its start was taken or refused. What follows is the next text, also beside one that stays. */
export function settleSent(draft: string, sent: string, isTaken: boolean): string {
  const next = withoutSent(draft, sent)
  if (isTaken) return next
  return next && next !== draft ? `${sent.trimEnd()}\n\n${next}` : draft
}
