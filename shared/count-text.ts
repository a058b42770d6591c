/** Writes a number with its noun, such as "1 file" or "3 files". */
export function pluralizeCount(count: number, noun: string, nouns = `${noun}s`): string {
  return `${count} ${count === 1 ? noun : nouns}`
}

const NAMED = 5
/** Names the first of some things, such as files, and counts the others. */
export function nameFew(names: readonly string[]): string {
  const more = names.length - NAMED
  return names.slice(0, NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
