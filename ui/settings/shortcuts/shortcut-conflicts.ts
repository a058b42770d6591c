import { isOffered } from '../offered.ts'
import {
  getShortcutPlatform,
  normalizeShortcutBindingForPlatform,
  type ShortcutPlatform,
} from './binding-text.ts'
import {
  getDefaultShortcutBindings,
  isLocallyHandledShortcut,
  isShortcutFeatureEnabled,
  globalShortcutCommandIds,
  resolveEffectiveShortcutBindings,
  type ShortcutBindings,
  type ShortcutCommand,
  shortcutCommands,
  type ShortcutFeatureGating,
  type ShortcutProfile,
} from './shortcut-commands.ts'
import type { ShortcutEnvironment } from './shortcut-environment.ts'
import { areShortcutScopesRelated, compareShortcutScopes } from './shortcut-scopes.ts'

export interface ShortcutConflictReport {
  /** Commands that work in the same place and have the same keys. Nobody could tell which one runs, so this isn't allowed. */
  errors: Record<string, string[]>
  /** Commands with the same keys where one hides the other in a part of the page. That is allowed. */
  warnings: Record<string, { actionId: string; relation: 'shadows' | 'shadowedBy' }[]>
}
export function hasShortcutConflict(id: string, { errors, warnings }: ShortcutConflictReport): boolean {
  return !!errors[id]?.length || !!warnings[id]?.length
}

interface BoundCommand {
  command: ShortcutCommand
  /** Whether the user has changed the shortcut. */
  changed: boolean
}
function recordShortcutConflict(
  { errors, warnings }: ShortcutConflictReport,
  { changed: isOwnA, command: a }: BoundCommand,
  { changed: isOwnB, command: b }: BoundCommand,
): void {
  if (a.scope === b.scope) {
    ;(errors[a.id] ??= []).push(b.id)
    ;(errors[b.id] ??= []).push(a.id)
  } else if ((isOwnA || isOwnB) && areShortcutScopesRelated(a.scope, b.scope)) {
    // A shortcut that the user has set wins against a default one. Text fields are an exception: they keep theirs.
    const isByPlace = isOwnA === isOwnB || [a, b].some(({ id }) => isLocallyHandledShortcut(id))
    const wins = isByPlace ? compareShortcutScopes(a.scope, b.scope) < 0 : isOwnA
    ;(warnings[a.id] ??= []).push({ actionId: b.id, relation: wins ? 'shadows' : 'shadowedBy' })
    ;(warnings[b.id] ??= []).push({ actionId: a.id, relation: wins ? 'shadowedBy' : 'shadows' })
  }
}

/** Finds commands with the same keys. If a default shortcut hides another default one, that is intended and not reported. */
export function detectShortcutConflicts(
  bindings: ShortcutBindings,
  {
    gating,
    platform = getShortcutPlatform(),
    profile = 'desktop',
  }: { gating?: ShortcutFeatureGating; platform?: ShortcutPlatform; profile?: ShortcutProfile } = {},
): ShortcutConflictReport {
  const defaults = getDefaultShortcutBindings(profile, platform)
  const byKeys = new Map<string, BoundCommand[]>()
  for (const command of shortcutCommands) {
    const keys = normalizeShortcutBindingForPlatform(bindings[command.id], platform)
    if (!keys || (gating && !isShortcutFeatureEnabled(command.id, gating))) continue
    const changed = keys !== normalizeShortcutBindingForPlatform(defaults[command.id], platform)
    byKeys.set(keys, [...(byKeys.get(keys) ?? []), { command, changed }])
  }
  const report: ShortcutConflictReport = { errors: {}, warnings: {} }
  for (const group of byKeys.values())
    for (const [index, a] of group.entries())
      for (const b of group.slice(index + 1)) recordShortcutConflict(report, a, b)
  return report
}

/** Finds conflicts between the commands that this application offers on this device. */
export function findSettingsShortcutConflicts(
  keyboardShortcuts: unknown,
  { profile, systemManagedGlobalShortcuts, gating }: ShortcutEnvironment,
): ShortcutConflictReport {
  const bindings = resolveEffectiveShortcutBindings(keyboardShortcuts, profile)
  if (systemManagedGlobalShortcuts) for (const id of globalShortcutCommandIds) bindings[id] = null
  // Commands that aren't listed can't be changed by the user, so they cause no conflicts.
  for (const id of Object.keys(bindings)) if (!isOffered('command', id)) bindings[id] = null
  return detectShortcutConflicts(bindings, { gating, profile })
}
