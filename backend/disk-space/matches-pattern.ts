const SIGNS = /[.+^${}()|[\]\\]/g

/** Whether a path fits a pattern of the settings: "*" stands for a part of a name, "**" for any folders. */
export function matchesPattern(path: string, pattern: string): boolean {
  const parts = pattern.split(/(\*\*\/?|\*|\?)/).map(part => {
    if (part.startsWith('**')) return part.endsWith('/') ? '(?:.*/)?' : '.*'
    if (part === '*') return '[^/]*'
    return part === '?' ? '[^/]' : part.replace(SIGNS, '\\$&')
  })
  return new RegExp(`^${parts.join('')}$`).test(path.replaceAll('\\', '/'))
}
