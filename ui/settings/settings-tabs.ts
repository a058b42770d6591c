/*
 * Holds the ordered list of settings pages and answers three questions about it: which pages to
 * show, what a page is called and which page contains a row. Only the first answer depends on
 * flags and on isOffered. The other two search the whole list, so a hidden page still has a label
 * and is still found from the id of one of its rows.
 */
import { isOffered } from './offered.ts'
import { resolveSettingsSectionAlias } from './settings-section-alias.ts'

export type SettingsTabGroup = 'workspace' | 'ai' | 'connections' | 'personal' | 'system'
export interface SettingsTab {
  label: string
  /** Identifies the page. The ids of its rows begin with this text. */
  value: string
  icon: string
  group: SettingsTabGroup
}

/**
 * Takes the icon's bare name and adds the prefix, so 'cpu' becomes 'i-lucide-cpu'.
 */
const tab = (group: SettingsTabGroup, value: string, label: string, icon: string): SettingsTab => ({
  label,
  value,
  icon: `i-lucide-${icon}`,
  group,
})

/** The settings pages, in the order in which they are shown. */
export const settingsTabs: readonly SettingsTab[] = [
  tab('workspace', 'general', 'General', 'sliders-horizontal'),
  tab('workspace', 'terminal', 'Terminal', 'square-terminal'),
  tab('workspace', 'git', 'Git', 'git-branch'),
  tab('workspace', 'templates', 'Workspace templates', 'layout-grid'),
  tab('workspace', 'global-variables', 'Global variables', 'variable'),
  tab('workspace', 'disk-space', 'Disk space', 'hard-drive'),
  tab('ai', 'runtimes', 'Runtimes', 'cpu'),
  tab('ai', 'agents', 'Agents', 'bot'),
  tab('ai', 'default-models', 'Default models', 'brain'),
  tab('ai', 'skills-mcp', 'Skills & MCP', 'wrench'),
  tab('ai', 'browser', 'Browser', 'globe'),
  tab('ai', 'threads', 'Threads', 'message-square'),
  tab('ai', 'tasks', 'Tasks', 'circle-dot'),
  tab('ai', 'ai-usage', 'Usage & limits', 'gauge'),
  tab('ai', 'monitors', 'Monitors', 'radar'),
  tab('ai', 'archived-threads', 'Archived', 'archive'),
  tab('connections', 'integrations', 'Integrations', 'plug'),
  tab('connections', 'remote-control', 'Remote control', 'radio'),
  tab('connections', 'extensions', 'Extensions', 'blocks'),
  tab('personal', 'account', 'Account', 'user-round'),
  tab('personal', 'appearance', 'Appearance', 'sun-moon'),
  tab('personal', 'shortcuts', 'Keyboard shortcuts', 'keyboard'),
  tab('personal', 'inbox', 'Inbox', 'inbox'),
  tab('personal', 'notifications', 'Notifications', 'bell'),
  tab('system', 'labs', 'Labs', 'flask-conical'),
  tab('system', 'updates', 'Updates', 'download'),
  tab('system', 'logs', 'Logs', 'scroll-text'),
]

/** Headings above the groups of settings pages. The group "system" has none. */
export const SETTINGS_TAB_GROUPS: readonly { value: SettingsTabGroup; label: string }[] = [
  { value: 'workspace', label: 'Workspace' },
  { value: 'ai', label: 'AI' },
  { value: 'connections', label: 'Connections' },
  { value: 'personal', label: 'Personal' },
]
/**
 * A remote control client doesn't show these pages, even if their own flags are on.
 */
const REMOTE_HIDDEN_SETTINGS_TABS: readonly string[] = ['remote-control', 'disk-space', 'extensions']

/**
 * A missing flag counts as off, because the filter compares each one with true.
 */
export interface SettingsTabFlags {
  extensionsEnabled?: boolean
  diskSpaceEnabled?: boolean
  isRemoteControlClient?: boolean
}

/**
 * Keeps the order of settingsTabs. A page must pass every test: with diskSpaceEnabled and
 * isRemoteControlClient both true, 'disk-space' passes its own test but is dropped by the last
 * one.
 */
export function getVisibleSettingsTabs(flags: SettingsTabFlags): SettingsTab[] {
  return settingsTabs.filter(({ value }) => {
    if (!isOffered('page', value)) return false
    if (value === 'extensions' && flags.extensionsEnabled !== true) return false
    if (value === 'disk-space' && flags.diskSpaceEnabled !== true) return false
    return flags.isRemoteControlClient !== true || !REMOTE_HIDDEN_SETTINGS_TABS.includes(value)
  })
}
/**
 * An unknown page is shown by its value instead of causing an error.
 */
export function getSettingsTabLabel(value: string): string {
  return settingsTabs.find(one => one.value === value)?.label ?? value
}
/** Returns the page that contains a row, from the row's id. Null if there is no such page. */
export function settingsTabOfFieldId(id: string): string | null {
  // The alias must be resolved before the split, because it applies to the whole id. If it gives
  // 'general.example', the page is 'general'. Without a dot, the whole text is the page. split
  // returns at least one part here, so [0] exists.
  const value = resolveSettingsSectionAlias(id).split('.')[0]!
  return settingsTabs.some(one => one.value === value) ? value : null
}
