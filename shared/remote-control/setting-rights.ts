import type { AppSettings } from '../settings/app-settings.ts'
import { isPermissionGranted, type RemoteControlPermission } from './permissions.ts'

type Key = keyof AppSettings
/** Settings with programs or their arguments. Changing them is like running commands, and they may contain secrets. */
const PROGRAM_SETTINGS = [
  'agentProfiles',
  'customAgents',
  'enabledRegistryAgents',
  'globalVariables',
  'mcpServers',
  'ompExecutablePath',
  'terminalLinkEditor',
  'updates',
] as const satisfies readonly Key[]

/**
 * The permission that a paired device needs to change a setting. "desktop" settings can only be changed in the program's own
 * window.
 */
export function settingRight(key: Key): RemoteControlPermission | 'desktop' | null {
  if ((PROGRAM_SETTINGS as readonly Key[]).includes(key)) return 'allowTerminals'
  // This setting selects the agents' accounts for each project. Another account would get the project's code.
  if (key === 'agentAccountDefaults') return 'allowTerminals'
  // Shortcuts also apply on the desktop, where a key may start a script or approve an agent's request.
  if (key === 'keyboardShortcuts') return 'allowTerminals'
  // A lower limit deletes commands from the history of terminals.
  if (key === 'terminalCommandHistoryMaxEntries') return 'allowTerminals'
  if (DESKTOP_SETTINGS.has(key) || key.startsWith('diskSpace')) return 'desktop'
  return GRANTING.has(key) ? 'allowAiGrantPermissions' : null
}
type Granted = AppSettings['remoteControlPermissions'] | undefined
/** Tells if a paired device with these permissions gets to see a setting. */
export const mayDeviceSee = (key: Key, granted: Granted): boolean =>
  !(PROGRAM_SETTINGS as readonly Key[]).includes(key) || isPermissionGranted(granted, 'allowTerminals')
/** Tells if a paired device with these permissions may change a setting. */
export function mayDeviceChange(key: Key, granted: Granted): boolean {
  const right = settingRight(key)
  return right === null || (right !== 'desktop' && isPermissionGranted(granted, right))
}
/** With these settings agents may work without asking, get permanent instructions or spend more. */
const GRANTING: ReadonlySet<Key> = new Set<Key>([
  'aiBrowserTools',
  'aiDefaultPermissionModes',
  'aiMaxTurns',
  'aiSystemPrompt',
  'aiUsageBudgetAction',
  'aiUsageDailyBudgets',
  'aiUsageWeeklyCap',
  'tasks',
])
const DESKTOP_SETTINGS: ReadonlySet<Key> = new Set<Key>([
  'acpV2',
  'autoRescanProjectScripts',
  'cloudflaredExecutablePath',
  'colorScheme',
  'disabledAgents',
  'extensionsDeveloperMode',
  'extensionsEnabled',
  'gitCloneParentDirectory',
  'gitClonePreferredCliAccount',
  'gitWorktreeCopyPatterns',
  'gitWorktreeParentDirectory',
  'launchAtLogin',
  'pipelinesRail',
  'projectAutoRescanOverrides',
  'remoteControlBaseDirectory',
  'remoteControlPermissions',
])
