const LOOK_BACK = 160

/** The beginning of a text, ending between two words where one is near. */
export function cutText(text: string, limit: number): string {
  if (text.length <= limit) return text
  // Not between the halves of one character.
  const end = /[\uD800-\uDBFF]/.test(text[limit - 1]!) ? limit - 1 : limit
  const cut = text.slice(0, end)
  const blank = cut.search(/\s\S*$/)
  return blank >= end - LOOK_BACK ? cut.slice(0, blank) : cut
}
