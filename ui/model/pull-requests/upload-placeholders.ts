/** Marks the place of a file in a text while it is being uploaded. */
const PLACEHOLDER = /!\[Uploading [^\]\n]*\]\(#uploading-\d+\)\n?/g

let made = 0
export const createUploadPlaceholder = (name: string): string =>
  `![Uploading ${name.replaceAll(/[[\]\r\n]/g, ' ')}…](#uploading-${++made})`

/** Whether a file is still being uploaded. The text must not be sent then, because the file would be missing. */
export const hasUploadPlaceholder = (text: string): boolean => text.search(PLACEHOLDER) >= 0
export const withoutUploadPlaceholders = (text: string): string => text.replaceAll(PLACEHOLDER, '')

export function replacePlaceholder(text: string, placeholder: string, by: string): string {
  const at = text.indexOf(placeholder)
  if (at < 0) return text
  let end = at + placeholder.length
  // The placeholder's line break is removed with it.
  if (!by && text[end] === '\n') end++
  return text.slice(0, at) + by + text.slice(end)
}

/** Replaces the selection with `inserted` on its own lines. */
export function insertOnOwnLines(
  text: string,
  inserted: string,
  [start, end]: readonly [number, number],
): { text: string; caret: number } {
  const before = text.slice(0, Math.min(start, text.length))
  const after = text.slice(Math.min(end, text.length))
  const head = before + (before && !before.endsWith('\n') ? '\n' : '') + inserted
  const breaks = after.startsWith('\n') ? '' : '\n'
  return { text: head + breaks + after, caret: head.length + breaks.length }
}
