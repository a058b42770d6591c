import type { AppSettings } from '../settings/app-settings.ts'
import type { RemoteControlPermission } from './permissions.ts'

type Key = keyof AppSettings
/** These name programs, or what programs are told: to write them is to run commands, and they may hold secrets. */
export const PROGRAM_SETTINGS = [
  'agentProfiles',
  'customAgents',
  'enabledRegistryAgents',
  'globalVariables',
  'mcpServers',
  'ompExecutablePath',
  'terminalLinkEditor',
  'updates',
] as const satisfies readonly Key[]

/** What a paired device needs to change a setting; those for the program's own window alone need "desktop". */
export function settingRight(key: Key): RemoteControlPermission | 'desktop' | null {
  if ((PROGRAM_SETTINGS as readonly Key[]).includes(key)) return 'allowTerminals'
  // Shortcuts hold on the desktop, too, where a key may start a script or approve an agent's request.
  if (key === 'keyboardShortcuts') return 'allowTerminals'
  if (DESKTOP_SETTINGS.has(key) || key.startsWith('diskSpace')) return 'desktop'
  return GRANTING.has(key) ? 'allowAiGrantPermissions' : null
}
/** By these agents work without asking, take lasting orders, or may spend more. */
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
