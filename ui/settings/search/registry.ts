/*
 * Puts the searchable rows of all settings pages into one list and looks rows up in it, by id or
 * by the setting they edit. Each page has a function that builds its rows from a context made of
 * the current settings. The order of those functions matters, because lookups by setting return
 * rows in list order and the first one names the setting. Callers can have either the rows of
 * every page or only those of the pages that are now visible.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { SettingsKey } from '../schema-engine.ts'
import { resolveSettingsSectionAlias } from '../settings-section-alias.ts'
import { getVisibleSettingsTabs, type SettingsTab } from '../settings-tabs.ts'
import { taskSettingsSearchEntries } from '../tasks/search-entries.ts'
import { createSettingsSearchContext, type SettingsSearchContext, type SettingsSearchEntry } from './entry.ts'
import * as ai from './tabs/ai.ts'
import * as connections from './tabs/connections.ts'
import * as personal from './tabs/personal.ts'
import * as system from './tabs/system.ts'
import * as workspace from './tabs/workspace.ts'

type Builder = (context: SettingsSearchContext) => SettingsSearchEntry[]

/** The rows of each settings page. If several pages edit the same setting, the first row gives it its name. */
const settingsSearchEntryBuilders: Readonly<Record<string, Builder>> = {
  account: personal.accountEntries,
  'ai-usage': ai.aiUsageEntries,
  general: workspace.generalEntries,
  terminal: workspace.terminalEntries,
  git: workspace.gitEntries,
  'disk-space': workspace.diskSpaceEntries,
  templates: workspace.templatesEntries,
  'global-variables': workspace.globalVariablesEntries,
  runtimes: ai.runtimesEntries,
  agents: ai.agentsEntries,
  'default-models': ai.defaultModelsEntries,
  'skills-mcp': ai.skillsMcpEntries,
  browser: ai.browserEntries,
  threads: ai.threadsEntries,
  'archived-threads': ai.archivedThreadsEntries,
  monitors: ai.monitorsEntries,
  tasks: taskSettingsSearchEntries,
  integrations: connections.integrationsEntries,
  'remote-control': connections.remoteControlEntries,
  appearance: personal.appearanceEntries,
  shortcuts: personal.shortcutsEntries,
  notifications: personal.notificationsEntries,
  inbox: personal.inboxEntries,
  labs: system.labsEntries,
  extensions: connections.extensionsEntries,
  updates: system.updatesEntries,
  logs: system.logsEntries,
}

/**
 * Runs every page's builder, whether or not its page is visible. A builder can still leave out
 * rows itself, depending on the context.
 */
export function collectSettingsSearchEntries(context: SettingsSearchContext): SettingsSearchEntry[] {
  return Object.values(settingsSearchEntryBuilders).flatMap(build => build(context))
}
/**
 * Follows the order of `tabs`. Every tab needs a builder under its value in the table above,
 * otherwise the call throws.
 */
function settingsSearchEntriesOfTabs(
  tabs: readonly SettingsTab[],
  context: SettingsSearchContext,
): SettingsSearchEntry[] {
  return tabs.flatMap(({ value }) => settingsSearchEntryBuilders[value]!(context))
}
/**
 * The builders run again on each call. The matcher caches folded texts by row object, so keep the
 * list while the user types instead of asking for it per keystroke.
 */
export function listSettingsSearchEntries(settings: AppSettings): SettingsSearchEntry[] {
  const tabs = getVisibleSettingsTabs({
    extensionsEnabled: settings.extensionsEnabled,
    diskSpaceEnabled: settings.diskSpaceUi,
    isRemoteControlClient: isRemoteControlClient(),
  })
  return settingsSearchEntriesOfTabs(tabs, createSettingsSearchContext(settings))
}
/**
 * An old or alternative id is translated first. The result is null for an unknown id, and also for
 * a row whose page is hidden under these settings.
 */
export function findSettingsSearchEntry(id: string, settings: AppSettings): SettingsSearchEntry | null {
  const current = resolveSettingsSectionAlias(id)
  return listSettingsSearchEntries(settings).find(entry => entry.id === current) ?? null
}
/**
 * Keeps the order of `entries`, so the first result is the row that names the setting. Rows
 * without keys are never found here.
 */
export function findSettingsEntriesForKey(
  key: SettingsKey,
  entries: readonly SettingsSearchEntry[],
): SettingsSearchEntry[] {
  return entries.filter(({ keys }) => keys?.includes(key))
}
