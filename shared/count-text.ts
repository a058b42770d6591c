/** Writes a number with its noun, such as "1 file" or "3 files". */
export function pluralizeCount(count: number, noun: string, nouns = `${noun}s`): string {
  return `${count} ${count === 1 ? noun : nouns}`
}
