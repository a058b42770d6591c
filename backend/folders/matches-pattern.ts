import { dirname, isAbsolute } from 'node:path'
import { escapePattern } from '@shared/escape-pattern.ts'
import { expandHome, inRealFolder, toRealPath } from '@system/places.ts'

/** On Windows, both separators stand between folders, in paths as in patterns. */
export const withSlashes = (path: string): string => path.replaceAll('\\', '/')

function toExpression(pattern: string): RegExp {
  const parts = pattern.split(/(\*\*\/?|\*|\?)/).map(part => {
    if (part.startsWith('**')) return part.endsWith('/') ? '(?:.*/)?' : '.*'
    if (part === '*') return '[^/]*'
    return part === '?' ? '[^/]' : escapePattern(part)
  })
  // Windows and macOS take names for the same that differ only in case.
  return new RegExp(`^${parts.join('')}$`, process.platform === 'linux' ? '' : 'i')
}
/** Tells if a path matches a pattern from the settings. "*" stands for any part of a name, and "**" for any folders. */
export const matchesPattern = (path: string, pattern: string): boolean =>
  toExpression(withSlashes(pattern)).test(withSlashes(path))

/**
 * Returns an absolute pattern as it was written and with the real paths of its folders, because found files are named by those.
 */
export function formsOfPattern(given: string): string[] {
  const pattern = withSlashes(given)
  if (!isAbsolute(pattern)) return [pattern]
  const sign = pattern.search(/[*?]/)
  const folder = sign < 0 ? pattern : pattern.slice(0, pattern.lastIndexOf('/', sign))
  const real = [inRealFolder(folder || '/'), toRealPath(folder || '/')].map(place =>
    place.replace(/^\/$/, ''),
  )
  return [...new Set([folder, ...real])].map(place => withSlashes(place) + pattern.slice(folder.length))
}

const ANYWHERE = '**/'
/** Matches files of installed packages. They aren't protected, because they come back when the packages are installed again. */
const IN_PACKAGE = /\/(node_modules\/(@[^/]+\/)?[^/.@][^/]*|site-packages)\//
/**
 * Returns a function that finds the pattern which protects a path. A pattern that doesn't begin at the root is valid in any
 * folder.
 */
export function createProtection(
  patterns: readonly string[],
): (path: string, isWithin?: boolean) => string | null {
  const tests = patterns
    .map(pattern => pattern.trim().replace(/(?<=.)[/\\]+$/, ''))
    .filter(Boolean)
    .flatMap(pattern =>
      formsOfPattern(expandHome(pattern)).map(whole => {
        const isAnywhere = !isAbsolute(whole)
        const expression = toExpression(isAnywhere && !whole.startsWith('**') ? ANYWHERE + whole : whole)
        return { pattern, expression, isAnywhere }
      }),
    )
  return (path, isWithin = false) => {
    const plain = withSlashes(path)
    const isOfPackage = isWithin && IN_PACKAGE.test(plain)
    return (
      tests.find(({ expression, isAnywhere }) => !(isAnywhere && isOfPackage) && expression.test(plain))
        ?.pattern ?? null
    )
  }
}
/** Finds the pattern that protects a path, or one of the folders around it. */
export function findProtection(path: string, patterns: readonly string[]): string | null {
  const protects = createProtection(patterns)
  for (let place = path; ; place = dirname(place)) {
    const pattern = protects(place)
    if (pattern || dirname(place) === place) return pattern
  }
}
