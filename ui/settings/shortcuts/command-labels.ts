import type { ShortcutCommand, ShortcutGroup } from './shortcut-commands.ts'

/** Headings for the groups of shortcuts, in the order in which they are shown. */
export const shortcutGroupLabels: Readonly<Record<ShortcutGroup, string>> = {
  global: 'System-wide',
  app: 'App',
  execution: 'Execution',
  navigation: 'Navigation',
  ai: 'AI',
  git: 'Git',
  automation: 'Automation',
}

const WORDS: Readonly<Record<string, string>> = { ai: 'AI', env: 'environment' }

/** Returns a command's label. If none is given, the label is created from the command's id. */
export function getShortcutCommandLabel({ id, label }: ShortcutCommand): string {
  if (label) return label
  const words = id
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/([a-z])(\d)/gi, '$1 $2')
    .split(' ')
  const text = words.map(word => WORDS[word.toLowerCase()] ?? word.toLowerCase()).join(' ')
  return text[0]!.toUpperCase() + text.slice(1)
}
