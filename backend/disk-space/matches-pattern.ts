import { homedir } from 'node:os'
import { dirname, isAbsolute } from 'node:path'

const SIGNS = /[.+^${}()|[\]\\]/g

function toExpression(pattern: string): RegExp {
  const parts = pattern.split(/(\*\*\/?|\*|\?)/).map(part => {
    if (part.startsWith('**')) return part.endsWith('/') ? '(?:.*/)?' : '.*'
    if (part === '*') return '[^/]*'
    return part === '?' ? '[^/]' : part.replace(SIGNS, '\\$&')
  })
  return new RegExp(`^${parts.join('')}$`)
}
/** Whether a path fits a pattern of the settings: "*" stands for a part of a name, "**" for any folders. */
export const matchesPattern = (path: string, pattern: string): boolean =>
  toExpression(pattern).test(path.replaceAll('\\', '/'))

const ANYWHERE = '**/'
/** What a package brought comes back with it. */
const IN_PACKAGE = /\/(node_modules\/(@[^/]+\/)?[^/.@][^/]*|site-packages)\//
/** Finds the pattern that keeps a file or a folder from being deleted; one without a beginning protects it in any place. */
export function createProtection(
  patterns: readonly string[],
): (path: string, isWithin?: boolean) => string | null {
  const tests = patterns
    .map(pattern => pattern.trim().replace(/(?<=.)\/+$/, ''))
    .filter(Boolean)
    .map(pattern => {
      const whole = pattern.replace(/^~(?=\/)/, homedir())
      const expression = toExpression(isAbsolute(whole) || whole.startsWith('**') ? whole : ANYWHERE + whole)
      return { pattern, expression, isAnywhere: !isAbsolute(whole) }
    })
  return (path, isWithin = false) => {
    const plain = path.replaceAll('\\', '/')
    const isOfPackage = isWithin && IN_PACKAGE.test(plain)
    return (
      tests.find(({ expression, isAnywhere }) => !(isAnywhere && isOfPackage) && expression.test(plain))
        ?.pattern ?? null
    )
  }
}
/** Protecting a folder protects all that is in it. */
export function findProtection(path: string, patterns: readonly string[]): string | null {
  const protects = createProtection(patterns)
  for (let place = path; ; place = dirname(place)) {
    const pattern = protects(place)
    if (pattern || dirname(place) === place) return pattern
  }
}
