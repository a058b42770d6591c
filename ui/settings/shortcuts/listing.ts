/*
 * Sorts the commands that can have a shortcut under headings, narrows those groups by text, view
 * or keys, and puts conflicts into words. The groups are built from the command table, without
 * commands that are disabled or not offered, and the filters and counts then work on the groups
 * they are given. Filtering makes new groups and drops empty ones, so the caller's groups stay as
 * they are. Bindings, defaults and conflicts come from the caller with each call.
 */
import { isOffered } from '../offered.ts'
import { normalizeShortcutBindingForPlatform } from './binding-text.ts'
import { getShortcutCommandLabel, shortcutGroupLabels } from './command-labels.ts'
import {
  isGlobalShortcutCommand,
  isShortcutFeatureEnabled,
  type ShortcutBindings,
  type ShortcutCommand,
  shortcutCommands,
  type ShortcutFeatureGating,
  type ShortcutGroup,
} from './shortcut-commands.ts'
import { hasShortcutConflict, type ShortcutConflictReport } from './shortcut-conflicts.ts'
import { hasSystemWideKeys } from './shortcut-environment.ts'

export interface ShortcutActionGroup {
  id: ShortcutGroup
  label: string
  actions: readonly ShortcutCommand[]
}
/**
 * The defaults must be those of the profile and platform in use. Otherwise, an untouched command
 * whose default differs there counts as customized.
 */
export interface ShortcutListingStatus {
  bindings: ShortcutBindings
  defaults: ShortcutBindings
  conflicts: ShortcutConflictReport
}
export type ShortcutView = 'all' | 'customized' | 'conflicts'

/**
 * Returns the heading under which a command is listed. If the system doesn't support shortcuts in other programs, those belong to
 * the application's group.
 */
function effectiveShortcutGroup({ id, group }: ShortcutCommand): ShortcutGroup {
  return isGlobalShortcutCommand(id) && !hasSystemWideKeys() ? 'app' : group
}

export function listShortcutActionGroups(
  gating: ShortcutFeatureGating,
  isListed = (id: string) => isOffered('command', id),
): ShortcutActionGroup[] {
  // The order of the keys in `shortcutGroupLabels` is the order of the headings. Within a group,
  // commands keep the order of the command table.
  return (Object.keys(shortcutGroupLabels) as ShortcutGroup[])
    .map(id => ({
      id,
      label: shortcutGroupLabels[id],
      actions: shortcutCommands.filter(
        command =>
          effectiveShortcutGroup(command) === id &&
          isShortcutFeatureEnabled(command.id, gating) &&
          isListed(command.id),
      ),
    }))
    .filter(({ actions }) => actions.length > 0)
}

function filterShortcutGroups(
  groups: readonly ShortcutActionGroup[],
  isWanted: (action: ShortcutCommand, group: ShortcutActionGroup) => boolean,
): ShortcutActionGroup[] {
  return groups
    .map(group => ({ ...group, actions: group.actions.filter(action => isWanted(action, group)) }))
    .filter(({ actions }) => actions.length > 0)
}
/**
 * Returns the commands that match the text. `keysOf` returns a command's shortcut as it is displayed, because that is searched,
 * too.
 */
export function filterShortcutGroupsByText(
  groups: readonly ShortcutActionGroup[],
  query: string,
  keysOf: (id: string) => string,
): readonly ShortcutActionGroup[] {
  // Spaces around the query leave empty strings, which are dropped. A blank query returns the same
  // array.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (!words.length) return groups
  return filterShortcutGroups(groups, (action, group) => {
    // Each word may match a different part, so one can name the group and another a key. Word
    // order doesn't matter, and parts of words match, too.
    const text = `${getShortcutCommandLabel(action)} ${group.label} ${keysOf(action.id)}`.toLowerCase()
    return words.every(word => text.includes(word))
  })
}

export function shortcutBindingsDiffer(a: string | null | undefined, b: string | null | undefined): boolean {
  // Other spellings of the same keys are no difference: Ctrl+Tab equals Mod+Tab, except on a Mac,
  // where these are two shortcuts.
  return normalizeShortcutBindingForPlatform(a) !== normalizeShortcutBindingForPlatform(b)
}
function shortcutMatchesView(id: string, view: ShortcutView, status: ShortcutListingStatus): boolean {
  const { bindings, conflicts, defaults } = status
  if (view === 'customized') return shortcutBindingsDiffer(bindings[id], defaults[id])
  // Warnings count as conflicts here just like errors.
  return view === 'all' || hasShortcutConflict(id, conflicts)
}
export function filterShortcutGroupsByView(
  groups: readonly ShortcutActionGroup[],
  view: ShortcutView,
  status: ShortcutListingStatus,
): readonly ShortcutActionGroup[] {
  return view === 'all'
    ? groups
    : filterShortcutGroups(groups, ({ id }) => shortcutMatchesView(id, view, status))
}
export function countShortcutViews(
  groups: readonly ShortcutActionGroup[],
  status: ShortcutListingStatus,
): { customized: number; conflicts: number } {
  // Only the given groups are counted, so a filtered list gives smaller numbers. A command that is
  // both customized and in conflict counts in both.
  const actions = groups.flatMap(group => group.actions)
  const count = (view: ShortcutView) =>
    actions.filter(({ id }) => shortcutMatchesView(id, view, status)).length
  return { customized: count('customized'), conflicts: count('conflicts') }
}
export function findActionsWithBinding(
  groups: readonly ShortcutActionGroup[],
  binding: string,
  bindings: ShortcutBindings,
): ShortcutActionGroup[] {
  // Null stands for no usable keys. Without the check below, it could match the commands that have
  // no shortcut.
  const keys = normalizeShortcutBindingForPlatform(binding)
  return filterShortcutGroups(
    groups,
    ({ id }) => keys !== null && normalizeShortcutBindingForPlatform(bindings[id]) === keys,
  )
}

/** Returns the ids of all commands whose shortcuts conflict with this one. Errors come before warnings. */
function listConflictingActions(id: string, { errors, warnings }: ShortcutConflictReport): string[] {
  // A command that is in both lists appears once, at its place among the errors.
  return [...new Set([...(errors[id] ?? []), ...(warnings[id] ?? []).map(({ actionId }) => actionId)])]
}
export function describeShortcutConflicts(
  id: string,
  groups: readonly ShortcutActionGroup[],
  report: ShortcutConflictReport,
): string[] {
  return listConflictingActions(id, report).map(other => {
    // Pass the full list of groups: a command that a filter has removed isn't found and is
    // described by its bare id.
    for (const group of groups) {
      const action = group.actions.find(one => one.id === other)
      if (action) return `${group.label} › ${getShortcutCommandLabel(action)}`
    }
    return other
  })
}
