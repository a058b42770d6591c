/** The letter by which a project without a logo is known. */
export function monogramLetter(name: string): string {
  return (name.match(/[\p{L}\p{N}]/u)?.[0] ?? '?').toUpperCase()
}

/** A hue in degrees that stays the same for as long as the project does. */
export function monogramHue(key: string): number {
  let hash = 0
  for (const character of key) hash = (hash * 31 + character.codePointAt(0)!) % 100_003
  // Steps that can be told apart.
  return (hash % 12) * 30
}
