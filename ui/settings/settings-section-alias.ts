/**
 * Translates names of settings pages and rows from older versions, first by exact match and then
 * by rules for section and field; other names pass unchanged.
 */
const RENAMED: Readonly<Record<string, string>> = {
  'labs.extensionsEnabled': 'labs.extensions',
  'labs.block-terminal': 'terminal.block-terminal',
  'labs.environments-tree': 'appearance.environments-tree',
}
const THREAD_FIELDS = ['system-prompt', 'max-turns', 'recent-threads', 'open-threads']

function currentSection(section: string, field: string): string {
  if (section === 'threads' && field === 'threads') return 'archived-threads'
  if (section !== 'ai') return section
  if (field === 'default-agent' || field.startsWith('task-')) return 'default-models'
  return THREAD_FIELDS.includes(field) ? 'threads' : 'runtimes'
}

/** Returns the current name of a settings page or row. Links and files may contain names from older versions. */
export function resolveSettingsSectionAlias(id: string): string {
  if (Object.hasOwn(RENAMED, id)) return RENAMED[id]!
  // Only the first dot separates: `ai.max-turns` becomes `threads.max-turns`, and `ai` alone
  // becomes `runtimes`.
  const dot = id.indexOf('.')
  const [section, field] = dot < 0 ? [id, ''] : [id.slice(0, dot), id.slice(dot + 1)]
  const current = currentSection(section, field)
  // Tests the translated section, so `ai.profiles` and `runtimes.profiles` both become
  // `runtimes.accounts`.
  const name = current === 'runtimes' && field === 'profiles' ? 'accounts' : field
  return name ? `${current}.${name}` : current
}
