/**
 * Reduces Markdown to one line of plain text of at most 280 characters, ellipsis included. It
 * reads only the first 2800 characters.
 */
const MAX_LENGTH = 280

export function toPlainExcerpt(markdown: string): string {
  // Whitespace is collapsed last, because the patterns for fences, rules and list markers need the
  // line breaks.
  const text = markdown
    .slice(0, MAX_LENGTH * 10)
    .replace(/<!--[\s\S]*?(-->|$)/g, ' ')
    .replace(/^\s*(```|~~~)[\s\S]*?(^\s*\1|$(?![\s\S]))/gm, ' ')
    .replace(/^\s*([-*_])(\s*\1){2,}\s*$/gm, ' ')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s*(>|#{1,6}\s|[-*+]\s(\[[ xX]\]\s)?|\d+[.)]\s)/gm, '')
    .replace(/(\*\*|__|~~|`)/g, '')
    .replace(/(^|\W)[*_](\S[^*_]*)[*_](?=\W|$)/g, '$1$2')
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= MAX_LENGTH) return text
  const cut = text.slice(0, MAX_LENGTH)
  return `${cut.slice(0, Math.max(cut.lastIndexOf(' '), 1)).trimEnd()}…`
}
