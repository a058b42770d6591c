export const webLinkPattern = /https?:\/\/[^\s"'!*(){}|\\^<>`]*[^\s"':,.!?{}|\\^~[\]`()<>]/gi

/** Removes punctuation at the end of a link, which belongs to the surrounding sentence. */
export const trimLinkEnd = (link: string): string => link.replace(/[),.;!?}\]]+$/, '')

/** Whether the address shows the host that it really leads to. */
export function hasValidUrlOrigin(text: string): boolean {
  try {
    const { protocol, username, password, host } = new URL(text)
    const person = username && `${username}${password && `:${password}`}@`
    return text.toLowerCase().startsWith(`${protocol}//${person}${host}`.toLowerCase())
  } catch {
    return false
  }
}
