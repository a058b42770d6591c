import { isPlainRecord } from '@shared/value-coercers.ts'
import { getShortcutPlatform, normalizeShortcutBinding, type ShortcutPlatform } from './binding-text.ts'
import table from './shortcut-commands.json'
import type { ShortcutScopeName } from './shortcut-scopes.ts'

export type ShortcutProfile = 'desktop' | 'web'
export type ShortcutGroup = 'global' | 'app' | 'execution' | 'navigation' | 'ai' | 'git' | 'automation'
/** Something that a key can do. An empty binding is none. */
export interface ShortcutCommand {
  id: string
  group: ShortcutGroup
  scope: ShortcutScopeName
  defaultBinding: string
  macDefaultBinding?: string
  /** In a browser, which keeps some keys for itself. */
  webDefaultBinding?: string
  /** "app": stays ours while a terminal gets the plain Control keys. */
  terminal?: 'app'
  label?: string
}
export const shortcutCommands = table.flatMap(({ commands, ...place }) =>
  commands.map(command => ({ ...place, defaultBinding: '', ...command })),
) as readonly ShortcutCommand[]

export const shortcutCommandIds: readonly string[] = shortcutCommands.map(({ id }) => id)
const commandsById = new Map(shortcutCommands.map(command => [command.id, command]))
export function getShortcutScope(id: string): ShortcutScopeName | null {
  return commandsById.get(id)?.scope ?? null
}

/** Their own component hears the keys of all commands in these scopes. */
const LOCAL_SCOPES: readonly ShortcutScopeName[] = [
  'inbox',
  'settingsModal',
  'glance',
  'quickAiPrompt',
  'aiPendingInput',
  'emptyPane',
  'gitCommitMessage',
  'gitConflictEditor',
  'gitMergeMessage',
  'pullRequestComposer',
  'pullRequestDialog',
  'screenshotAnnotator',
  'taskBoard',
  'taskComposer',
  'taskDraft',
  'taskPane',
  'terminalPrompt',
]
const LOCAL_COMMANDS: readonly string[] = [
  'undoAutomationGraph',
  'redoAutomationGraph',
  'redoAutomationGraphAlt',
  'deleteAutomationNode',
  'deleteAutomationNodeAlt',
  'openAutomationAddNodePalette',
  'modifyAutomationGraphWithAi',
  'sendAiPrompt',
  'newAiThreadInActivePane',
  'stopAiGeneration',
  'steerAiGeneration',
  'steerNowAiGeneration',
  'cycleAiPermissionMode',
  'openAiAttachmentPicker',
  'captureAiPromptScreenshot',
  'attachQueuedScreenshotsToAiPrompt',
  'openAiModelPicker',
  'openAiSessionSettings',
]
/**
 * Commands whose key the component that has the keyboard hears itself, so that everybody else leaves it alone. Those that
 * copy and paste in a terminal go the common way.
 */
export const locallyHandledShortcutIds: ReadonlySet<string> = new Set(
  shortcutCommands
    .filter(({ id, scope }) => LOCAL_SCOPES.includes(scope) || LOCAL_COMMANDS.includes(id))
    .map(({ id }) => id),
)
export function isLocallyHandledShortcut(id: string): boolean {
  return locallyHandledShortcutIds.has(id)
}

const NUMBERS = [1, 2, 3, 4, 5, 6, 7, 8]
export const goToSpaceShortcutIds: readonly string[] = NUMBERS.map(n => `goToSpace${n}`)
export const spaceShortcutIds: readonly string[] = [
  ...goToSpaceShortcutIds,
  'goToLastSpace',
  'goToAllSpace',
  'cycleRecentSpacesForward',
  'cycleRecentSpacesBackward',
]
/** The command that goes to a space, if there is one for its place on the rail. */
export function getGoToSpaceShortcutId(id: string | null, ids: readonly string[]): string | null {
  if (id === null) return 'goToAllSpace'
  const at = ids.indexOf(id)
  return goToSpaceShortcutIds[at] ?? (at >= 0 && at === ids.length - 1 ? 'goToLastSpace' : null)
}

/** The commands that lead to another pane, which then shows itself for a moment. */
const FOCUS_PULSE_SHORTCUTS: ReadonlySet<string> = new Set([
  ...spaceShortcutIds,
  ...['Left', 'Right', 'Up', 'Down'].map(direction => `focusPane${direction}`),
  'switchStackTabLeft',
  'switchStackTabRight',
  'nextAiThreadTab',
  'previousAiThreadTab',
  'pullRequestNextTab',
  'pullRequestPreviousTab',
  'cycleRecentTabsForward',
  'cycleRecentTabsBackward',
  'navigateBack',
  'navigateForward',
  ...NUMBERS.map(n => `goToWorkspaceTab${n}`),
  'goToLastWorkspaceTab',
  'nextWorkspaceTab',
  'previousWorkspaceTab',
])
export function isFocusPulseShortcut(id: string): boolean {
  return FOCUS_PULSE_SHORTCUTS.has(id)
}

export type ShortcutBindings = Record<string, string | null>

/** Undefined for a command that there isn't. */
export function getDefaultShortcutBinding(
  id: string,
  profile: ShortcutProfile = 'desktop',
  platform: ShortcutPlatform = getShortcutPlatform(),
): string | undefined {
  const { defaultBinding, macDefaultBinding, webDefaultBinding } = commandsById.get(id) ?? {}
  const own = profile === 'web' ? webDefaultBinding : platform === 'mac' ? macDefaultBinding : undefined
  return own ?? defaultBinding
}
export function getDefaultShortcutBindings(
  profile: ShortcutProfile = 'desktop',
  platform: ShortcutPlatform = getShortcutPlatform(),
): Record<string, string> {
  const bindings = shortcutCommandIds.map(id => [id, getDefaultShortcutBinding(id, profile, platform)!])
  return Object.fromEntries(bindings)
}

/** The person's own bindings of known commands; null is a command without a key. */
export function normalizeShortcutOverrides(raw: unknown): ShortcutBindings {
  const source = isPlainRecord(raw) ? raw : {}
  const entries = shortcutCommands.flatMap(({ id }) => {
    if (!Object.hasOwn(source, id) || source[id] === undefined) return []
    const value = source[id]
    return [[id, typeof value === 'string' ? normalizeShortcutBinding(value) : null] as const]
  })
  return Object.fromEntries(entries)
}
/** What each command is bound to now. */
export function resolveEffectiveShortcutBindings(
  overrides: unknown,
  profile: ShortcutProfile = 'desktop',
  platform: ShortcutPlatform = getShortcutPlatform(),
): ShortcutBindings {
  return { ...getDefaultShortcutBindings(profile, platform), ...normalizeShortcutOverrides(overrides) }
}

/** Parts of the application that are not always there, and their commands with them. */
export type ShortcutFeature =
  | 'inbox'
  | 'aiRailPane'
  | 'environmentsExplorer'
  | 'environmentsSidePane'
  | 'terminalBlocks'
  | 'windowZoom'
  | 'windowFullscreen'
  | 'windowReload'
  | 'windowDevTools'
  | 'appQuit'
  | 'screenshots'
export type ShortcutFeatureGating = Record<ShortcutFeature, boolean>

const GATED_COMMANDS: readonly [ShortcutFeature, readonly string[]][] = [
  ['aiRailPane', ['aiRailNewThread', 'aiRailThreadList', 'aiRailOpenInPane']],
  ['inbox', ['openInbox']],
  ['environmentsExplorer', ['focusExplorerEnvsTree']],
  ['environmentsSidePane', ['toggleEnvSidePane']],
  ['screenshots', ['captureAnnotatedScreenshot', 'captureAiPromptScreenshot']],
  ['windowZoom', ['zoomInInterface', 'zoomInInterfaceAlt', 'zoomOutInterface', 'resetInterfaceZoom']],
  ['windowFullscreen', ['toggleWindowFullscreen']],
  ['windowReload', ['reloadWindow']],
  ['windowDevTools', ['toggleDevTools']],
  ['appQuit', ['quitApp']],
  ['terminalBlocks', ['peekTerminalBlocks', 'terminalHistorySearch', 'toggleTerminalRawMode']],
]
const GATED_SCOPES: Partial<Record<ShortcutScopeName, ShortcutFeature>> = {
  inbox: 'inbox',
  screenshotAnnotator: 'screenshots',
}
export const shortcutFeatureGates: ReadonlyMap<string, ShortcutFeature> = new Map([
  ...shortcutCommands.flatMap(({ id, scope }) => {
    const feature = GATED_SCOPES[scope]
    return feature ? [[id, feature] as const] : []
  }),
  ...GATED_COMMANDS.flatMap(([feature, ids]) => ids.map(id => [id, feature] as const)),
])
export function isShortcutFeatureEnabled(id: string, gating: Partial<ShortcutFeatureGating>): boolean {
  const feature = shortcutFeatureGates.get(id)
  return !feature || gating[feature] === true
}
/** Registered with the operating system as well, where that is possible. */
export const globalShortcutCommandIds: readonly string[] = ['captureAnnotatedScreenshot']
export const isGlobalShortcutCommand = (id: string): boolean => globalShortcutCommandIds.includes(id)
