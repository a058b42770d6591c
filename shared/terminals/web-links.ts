export const webLinkPattern = /https?:\/\/[^\s"'!*(){}|\\^<>`]*[^\s"':,.!?{}|\\^~[\]`()<>]/gi

/** Without the marks of the sentence in which it stands. */
export const trimLinkEnd = (link: string): string => link.replace(/[),.;!?}\]]+$/, '')

/** Written as it is understood: nothing in its beginning only looks like another place. */
export function hasValidUrlOrigin(text: string): boolean {
  try {
    const { protocol, username, password, host } = new URL(text)
    const person = username && `${username}${password && `:${password}`}@`
    return text.toLowerCase().startsWith(`${protocol}//${person}${host}`.toLowerCase())
  } catch {
    return false
  }
}
