/*
 * Rebuilds the inbox switches from stored data of any shape. The general switches come out
 * complete, whereas a project's record keeps only real booleans, because a missing entry there
 * means that the general switch applies.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { dropAbsentFields, isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { notificationCategoryIds, notificationRuleRowIds } from './notification-rules.ts'
import { isKeptProject } from './rules.ts'
import type { SettingsNormalizeContext } from './schema-engine.ts'

export function normalizeInboxSources(raw: unknown): AppSettings['inboxSources'] {
  const source = isPlainRecord(raw) ? raw : {}
  // Everything except `false` counts as on, so a category that was never stored starts enabled.
  const flags = notificationCategoryIds.map(id => [id, source[id] !== false])
  return Object.fromEntries(flags) as AppSettings['inboxSources']
}
export function normalizeInboxProjectSources(
  raw: unknown,
  context: SettingsNormalizeContext,
): AppSettings['inboxProjectSources'] {
  return mapRecord(raw, (sources, projectId) => {
    // With `false`, an empty project list is taken literally, and no project's switches are kept.
    if (!isPlainRecord(sources) || !isKeptProject(projectId, context, false)) return undefined
    const own = notificationCategoryIds.map(id => [
      id,
      typeof sources[id] === 'boolean' ? sources[id] : undefined,
    ])
    const kept = dropAbsentFields(Object.fromEntries(own) as AppSettings['inboxProjectSources'][string])
    return Object.keys(kept).length ? kept : undefined
  })
}
export function normalizeInheritedNotificationRows(
  raw: unknown,
  context: SettingsNormalizeContext,
): Record<string, string[]> {
  // Filtering the known ids, not the stored rows, drops unknown and repeated entries and restores
  // the order of the rule table.
  return mapRecord(raw, (rows, projectId) =>
    Array.isArray(rows) && isKeptProject(projectId, context, true)
      ? notificationRuleRowIds.filter(id => rows.includes(id))
      : undefined,
  )
}
