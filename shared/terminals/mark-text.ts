/** Decodes the text of a mark. Special characters are written as `\x` and two digits, because some of them would end the mark. */
export function unescapeMarkText(text: string): string {
  return text.replace(/\\(?:x([\da-f]{2})|\\)/gi, (_, hex?: string) =>
    hex ? String.fromCharCode(parseInt(hex, 16)) : '\\',
  )
}
