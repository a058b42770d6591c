/*
 * Maps the icon and colour stored with an agent to CSS classes. Both lookups accept undefined and
 * unknown values and fall back to a default, so an avatar can be drawn for any definition.
 */
import { agentIcons } from '@shared/agents/avatar-choices.ts'

/** Returns an icon's name without the prefix of the icon set, which stored names may have. */
export function agentIconName(icon: string | undefined): string {
  // Only one leading prefix is removed: "lucide:eye" and "i-lucide-eye" both become "eye". A name
  // outside the list gives the first icon.
  const name = (icon ?? '').replace(/^(?:i-lucide-|i-lucide:|lucide:|lucide-)/, '')
  return `i-lucide-${agentIcons.includes(name) ? name : agentIcons[0]}`
}

/**
 * Tailwind finds classes by scanning source text, so these must stay complete literals and can't
 * be put together from the colour name.
 */
const COLORS: Readonly<Record<string, string>> = {
  blue: 'bg-blue-500/15 text-blue-700 dark:text-blue-300',
  green: 'bg-green-500/15 text-green-700 dark:text-green-300',
  teal: 'bg-teal-500/15 text-teal-700 dark:text-teal-300',
  purple: 'bg-purple-500/15 text-purple-700 dark:text-purple-300',
  amber: 'bg-amber-500/15 text-amber-700 dark:text-amber-300',
  pink: 'bg-pink-500/15 text-pink-700 dark:text-pink-300',
  orange: 'bg-orange-500/15 text-orange-700 dark:text-orange-300',
}
export function agentColorClass(color: string | undefined): string {
  return COLORS[color ?? ''] ?? 'bg-elevated text-muted'
}

export const BUILTIN_ASSISTANT_ID = 'builtin:orvo'
