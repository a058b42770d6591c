export interface VersionParts {
  core: [major: number, minor: number, patch: number]
  pre: string[]
}

const NUMBER = '0|[1-9]\\d*'
const VERSION = new RegExp(
  `^v?(${NUMBER})\\.(${NUMBER})\\.(${NUMBER})(?:-([\\da-z-]+(?:\\.[\\da-z-]+)*))?(?:\\+[\\da-z-]+(?:\\.[\\da-z-]+)*)?$`,
  'i',
)

export function versionParts(text: string): VersionParts | null {
  const [whole, major, minor, patch, rest = ''] = VERSION.exec(text) ?? []
  const core = [major, minor, patch].map(Number) as VersionParts['core']
  const pre = rest ? rest.split('.') : []
  if (!whole || !core.every(Number.isSafeInteger) || pre.some(part => /^0\d+$/.test(part))) return null
  return { core, pre }
}

const isNumeric = (part: string) => /^\d+$/.test(part)

/** Compares two parts of a version. The result is negative if `a` comes before `b`. */
function compareIdentifiers(a: string, b: string): number {
  if (isNumeric(a) !== isNumeric(b)) return isNumeric(a) ? -1 : 1
  if (isNumeric(a) && a.length !== b.length) return a.length - b.length
  return a === b ? 0 : a < b ? -1 : 1
}

/** Compares by the precedence rules of semantic versioning. */
export function isNewer(next: string, current: string): boolean {
  const [a, b] = [versionParts(next), versionParts(current)]
  if (!a || !b) throw new Error('Invalid macOS update metadata version')
  for (const [index, number] of a.core.entries()) if (number !== b.core[index]) return number > b.core[index]!
  if (!a.pre.length || !b.pre.length) return !a.pre.length && b.pre.length > 0
  for (const [index, part] of a.pre.entries()) {
    const other = b.pre[index]
    if (other === undefined) return true
    const order = compareIdentifiers(part, other)
    if (order) return order > 0
  }
  return false
}
