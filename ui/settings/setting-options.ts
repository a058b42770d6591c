import type {
  AppSettings,
  ColorScheme,
  WindowControlMode,
  WindowControlVisibility,
} from '@shared/settings/app-settings.ts'

export interface OptionItem<T extends string = string> {
  label: string
  value: T
}
type Side = 'left' | 'right'

export function valuesOf<T extends string>(options: readonly { value: T }[]): T[] {
  return options.map(({ value }) => value)
}

export const sideOptions: OptionItem<Side>[] = [
  { label: 'Left', value: 'left' },
  { label: 'Right', value: 'right' },
]
export const tabStripPositionOptions: OptionItem<'top' | Side>[] = [
  { label: 'Top', value: 'top' },
  ...sideOptions,
]
export const pinnedRailSideOptions: OptionItem<'opposite' | 'same' | Side>[] = [
  { label: 'Opposite explorer', value: 'opposite' },
  { label: 'Same as explorer', value: 'same' },
  ...sideOptions,
]
export const pinnedRailNarrowBehaviorOptions: OptionItem<'autoHide' | 'squeeze'>[] = [
  { label: 'Hide', value: 'autoHide' },
  { label: 'Squeeze workspace', value: 'squeeze' },
]
export const statusIconStyleOptions: OptionItem<'orvo' | 'lucide'>[] = [
  { label: 'Orvo faces', value: 'orvo' },
  { label: 'Simple icons', value: 'lucide' },
]
export const windowControlStyleOptions: OptionItem<WindowControlMode>[] = [
  { label: 'Auto', value: 'auto' },
  { label: 'Windows', value: 'windows' },
  { label: 'GNOME', value: 'gnome' },
  { label: 'macOS', value: 'macos' },
]
export const windowControlsVisibilityOptions: OptionItem<WindowControlVisibility>[] = [
  { label: 'Auto', value: 'auto' },
  { label: 'Show all', value: 'all' },
  { label: 'Close only', value: 'close-only' },
]
export const colorSchemeValues: ColorScheme[] = ['dark', 'light', 'system']
export const EXPLORER_AUTO_REVEAL_OPTIONS: OptionItem<AppSettings['explorerAutoReveal']>[] = [
  { label: 'Off', value: 'off' },
  { label: 'On', value: 'on' },
  { label: 'On and auto switch explorer tab', value: 'switch-tab' },
]
export const GLANCE_PROMOTE_TARGETS: OptionItem<AppSettings['glancePromoteTarget']>[] = [
  { label: 'Open in new workspace', value: 'newWorkspace' },
  { label: 'Open in current workspace', value: 'currentWorkspace' },
]
export const ARTIFACT_OPEN_MODE_OPTIONS: OptionItem<AppSettings['artifactOpenMode']>[] = [
  { label: 'Split current pane', value: 'split' },
  { label: 'Open new tab', value: 'tab' },
]
/** Lowest and highest opacity of the window's texture, in percent. */
export const windowTextureOpacityRange = [0, 50] as const

export const terminalLinkEditorOptions: OptionItem[] = [
  { value: 'auto', label: 'Auto detect' },
  { value: 'code', label: 'Visual Studio Code' },
  { value: 'code-insiders', label: 'VS Code Insiders' },
  { value: 'codium', label: 'VSCodium' },
  { value: 'cursor', label: 'Cursor' },
  { value: 'zed', label: 'Zed' },
  { value: 'idea', label: 'IntelliJ IDEA' },
  { value: 'webstorm', label: 'WebStorm' },
  { value: 'phpstorm', label: 'PhpStorm' },
  { value: 'pycharm', label: 'PyCharm' },
  { value: 'rubymine', label: 'RubyMine' },
  { value: 'clion', label: 'CLion' },
  { value: 'goland', label: 'GoLand' },
  { value: 'rider', label: 'Rider' },
  { value: 'sublime', label: 'Sublime Text' },
  { value: 'notepad++', label: 'Notepad++' },
  { value: 'visualstudio', label: 'Visual Studio' },
  { value: 'defaultApp', label: 'Default app' },
]
export function isKnownEditorId(value: unknown): value is string {
  return terminalLinkEditorOptions.some(option => option.value === value)
}
/** Returns the name of an external editor. Null for "auto" and for unknown editors. */
export function getEditorLabel(value: unknown): string | null {
  return terminalLinkEditorOptions.find(option => option.value === value && value !== 'auto')?.label ?? null
}

export function normalizeColorScheme(value: unknown): ColorScheme {
  return colorSchemeValues.find(scheme => scheme === value) ?? 'system'
}
export function resolvePinnedRailSide(setting: string, explorerSide: Side): Side {
  if (setting === 'left' || setting === 'right') return setting
  if (setting === 'same') return explorerSide
  return explorerSide === 'right' ? 'left' : 'right'
}
/** Returns whether the page is light or dark. If it follows the system, it stays as it is until the system's scheme is known. */
export function resolveColorScheme(
  setting: ColorScheme,
  system: 'dark' | 'light' | null,
  painted: 'dark' | 'light',
): 'dark' | 'light' {
  return setting === 'system' ? (system ?? painted) : setting
}
export function glancePromoteTargetLabel(target: unknown): string {
  return (GLANCE_PROMOTE_TARGETS.find(({ value }) => value === target) ?? GLANCE_PROMOTE_TARGETS[0]!).label
}
