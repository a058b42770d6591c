/** The signs that emphasise in Markdown. Underscores within a word are part of a name such as "read_file". */
const EMPHASIS = /[*`]|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu
export const withoutEmphasis = (text: string): string => text.replace(EMPHASIS, '')
