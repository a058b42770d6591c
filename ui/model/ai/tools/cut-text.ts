const LOOK_BACK = 160

/** The beginning of a text, cut at a space if there is one near the limit. */
export function cutText(text: string, limit: number): string {
  if (text.length <= limit) return text
  // Don't cut between the two halves of a surrogate pair.
  const end = /[\uD800-\uDBFF]/.test(text[limit - 1]!) ? limit - 1 : limit
  const cut = text.slice(0, end)
  const blank = cut.search(/\s\S*$/)
  return blank >= end - LOOK_BACK ? cut.slice(0, blank) : cut
}
