import type { AppSettings } from '@shared/settings/app-settings.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { getDesktopWindowBridge } from '../window-controls.ts'
import type { ShortcutFeatureGating, ShortcutProfile } from './shortcut-commands.ts'

/** What decides which commands exist here, and under which keys. */
export interface ShortcutEnvironment {
  profile: ShortcutProfile
  /** The desktop itself gives out the system-wide keys. */
  systemManagedGlobalShortcuts: boolean
  gating: ShortcutFeatureGating
}

export function getKeyboardShortcutProfile(): ShortcutProfile {
  try {
    return getActivePlatformAdapter().app.keyboardShortcutProfile === 'browser' ? 'web' : 'desktop'
  } catch {
    return 'desktop'
  }
}

/** Whether a key can work in other programs too: some desktops give such keys out, when the person agrees. */
export function hasSystemWideKeys(): boolean {
  try {
    const { hostPlatform, isRemoteControlClient } = getActivePlatformAdapter().app
    return hostPlatform === 'linux' && !isRemoteControlClient
  } catch {
    return false
  }
}

type GatingSettings = Pick<AppSettings, 'mobilePreview' | 'environmentsUi' | 'terminalBlocksEnabled'>

export function getShortcutFeatureGates(settings: GatingSettings): ShortcutFeatureGating {
  const host = getDesktopWindowBridge()
  const isNarrow =
    typeof matchMedia === 'function' && matchMedia('(max-width: 1023px) and (pointer: coarse)').matches
  const wide = !settings.mobilePreview && !isNarrow
  return {
    inbox: wide,
    aiRailPane: wide,
    environmentsExplorer: settings.environmentsUi !== 'sidePane',
    environmentsSidePane: settings.environmentsUi !== 'explorer',
    terminalBlocks: settings.terminalBlocksEnabled,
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
