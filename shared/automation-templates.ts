/** The variables that every run provides by itself. */
const RESERVED_NAMES = new Set(['currentProject', 'projects', 'automation', 'run', 'now', 'env'])

export function isValidVariableName(value: unknown): value is string {
  if (typeof value !== 'string') return false
  const name = value.trim()
  return /^[a-z_]\w*$/i.test(name) && !RESERVED_NAMES.has(name)
}
