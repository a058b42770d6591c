/** Writes a number with its noun, such as "1 file" or "3 files". */
export function pluralizeCount(count: number, noun: string, nouns = `${noun}s`): string {
  return `${count} ${count === 1 ? noun : nouns}`
}

const NAMED = 5
/** Joins names, such as those of files. Of many, only the first are named and the others counted. */
export function nameFew(names: readonly string[]): string {
  const more = names.length - NAMED
  return names.slice(0, NAMED).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
