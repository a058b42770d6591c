/*
 * Builds the short conflict notice for a shortcut command. `describeShortcutConflicts` supplies
 * the names for the text, while tone and detail come from the errors and warnings in the report.
 * Null means that there is no conflict to show.
 */
import { getShortcutCommandLabel } from '@/settings/shortcuts/command-labels.ts'
import { describeShortcutConflicts, type ShortcutActionGroup } from '@/settings/shortcuts/listing.ts'
import { shortcutCommands } from '@/settings/shortcuts/shortcut-commands.ts'
import type { ShortcutConflictReport } from '@/settings/shortcuts/shortcut-conflicts.ts'

export interface ShortcutConflictChip {
  tone: 'error' | 'warning'
  text: string
  detail: string
}

function labels(ids: readonly string[]): string {
  // Names follow the order of `shortcutCommands`, not of `ids`, and an unknown id is dropped.
  const known = shortcutCommands.filter(({ id }) => ids.includes(id))
  return known.map(getShortcutCommandLabel).join(', ')
}

export function describeConflictChip(
  id: string,
  groups: readonly ShortcutActionGroup[],
  report: ShortcutConflictReport,
): ShortcutConflictChip | null {
  // Three names A, B and C give the text `Same as A +2`.
  const [first, ...others] = describeShortcutConflicts(id, groups, report)
  if (!first) return null
  const errors = report.errors[id] ?? []
  const related = (relation: 'shadows' | 'shadowedBy') =>
    labels((report.warnings[id] ?? []).filter(one => one.relation === relation).map(one => one.actionId))
  // A command that shadows this one is the stronger of the two, so `shadowedBy` fills the
  // "Overridden by" sentence.
  const [stronger, weaker] = [related('shadowedBy'), related('shadows')]
  return {
    tone: errors.length ? 'error' : 'warning',
    text: `Same as ${first}${others.length ? ` +${others.length}` : ''}`,
    detail: [
      errors.length && `Conflicts with ${labels(errors)}.`,
      stronger && `Overridden by ${stronger} where both apply.`,
      weaker && `Overrides ${weaker} where both apply.`,
    ]
      .filter(Boolean)
      .join(' '),
  }
}
