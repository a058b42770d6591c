/*
 * Gathers the conditions that decide which shortcut commands exist and which default keys they
 * get. The profile comes from the platform adapter; the feature gates combine settings, the
 * desktop window bridge and a media query. Each call builds a fresh object and nothing is cached
 * here, so a change of settings or screen only shows after another call.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { hasTerminalBlocks } from '@/platform/host-system.ts'
import { getDesktopWindowBridge } from '../window-controls.ts'
import type { ShortcutFeatureGating, ShortcutProfile } from './shortcut-commands.ts'

/** Conditions that determine the commands and their default shortcuts. */
export interface ShortcutEnvironment {
  profile: ShortcutProfile
  /** Whether the desktop itself lets the user choose shortcuts that work in all programs. */
  systemManagedGlobalShortcuts: boolean
  gating: ShortcutFeatureGating
}

export function getKeyboardShortcutProfile(): ShortcutProfile {
  try {
    // Every profile except 'browser' counts as desktop, and so does an adapter lookup that throws.
    return getActivePlatformAdapter().app.keyboardShortcutProfile === 'browser' ? 'web' : 'desktop'
  } catch {
    return 'desktop'
  }
}

/** Whether the system supports shortcuts that work while another program has the focus. */
export function hasSystemWideKeys(): boolean {
  try {
    const { hostPlatform, isRemoteControlClient } = getActivePlatformAdapter().app
    // A remote control client gets false even if its host runs Linux.
    return hostPlatform === 'linux' && !isRemoteControlClient
  } catch {
    return false
  }
}

type GatingSettings = Pick<AppSettings, 'mobilePreview' | 'environmentsUi' | 'terminalBlocksEnabled'>

export function getShortcutFeatureGates(settings: GatingSettings): ShortcutFeatureGating {
  const host = getDesktopWindowBridge()
  // Both conditions must hold: a small window used with a mouse is not narrow, a touch screen
  // 1023px wide is. Without `matchMedia`, nothing is narrow.
  const isNarrow =
    typeof matchMedia === 'function' && matchMedia('(max-width: 1023px) and (pointer: coarse)').matches
  const wide = !settings.mobilePreview && !isNarrow
  // 'sidePane' turns off only the explorer gate and 'explorer' only the side pane gate; with
  // another value both are on.
  return {
    inbox: wide,
    aiRailPane: wide,
    environmentsExplorer: settings.environmentsUi !== 'sidePane',
    environmentsSidePane: settings.environmentsUi !== 'explorer',
    terminalBlocks: settings.terminalBlocksEnabled && hasTerminalBlocks(),
    windowZoom: host?.supportsZoom === true,
    windowFullscreen: host !== null,
    windowReload: host !== null,
    windowDevTools: host !== null,
    appQuit: host !== null,
    screenshots: host !== null,
  }
}
export function getShortcutEnvironment(settings: GatingSettings): ShortcutEnvironment {
  return {
    profile: getKeyboardShortcutProfile(),
    systemManagedGlobalShortcuts: false,
    gating: getShortcutFeatureGates(settings),
  }
}
