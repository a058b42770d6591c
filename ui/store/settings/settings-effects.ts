import type { AppSettings } from '@shared/settings/app-settings.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  NEUTRAL_TONE_PALETTES,
  normalizeNeutralTone,
  normalizePrimaryColor,
} from '@/model/app/colors/theme-palettes.ts'
import { applyInterfaceZoom, normalizeInterfaceZoom } from '@/settings/interface-zoom.ts'
import type { SettingsEffect } from '@/settings/schema-engine.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { applyPaletteColor, applySystemAccentColor, type KitColors } from './system-accent.ts'
import { useColorScheme } from './useColorScheme.ts'

export type { KitColors } from './system-accent.ts'

/** Keeps what the window draws by itself in the scheme of the page. */
function syncNativeColorScheme(state: AppState): void {
  const { preference } = useColorScheme()
  watch(
    [preference, () => state.ready],
    ([scheme, ready]) => {
      if (ready)
        getDesktopWindowBridge()
          ?.setNativeColorScheme(scheme)
          .catch(error => console.error('[color-scheme] native host theme unavailable:', error))
    },
    { immediate: true },
  )
}

/** Zooms while the person still chooses, long before the choice is saved. */
function syncInterfaceZoom(state: AppState): void {
  watch(
    // The window begins as large as it was, whatever the settings are before they are loaded.
    () => (state.ready ? normalizeInterfaceZoom(state.settingsDraft.interfaceZoom) : null),
    factor => factor !== null && void applyInterfaceZoom(factor),
    { immediate: true },
  )
}

/** Lets what the person has chosen take effect, at once and after every change. */
export function installSettingsEffects(state: AppState, colors: KitColors): void {
  // The system's accent colour may have been changed while another window had the focus.
  window.addEventListener('focus', () => {
    if (state.settings.primaryColor === 'system') void applySystemAccentColor(state, colors)
  })
  syncNativeColorScheme(state)
  syncInterfaceZoom(state)

  const effects: Record<SettingsEffect, (settings: AppSettings) => void> = {
    'apply-primary-color': ({ primaryColor }) => {
      if (primaryColor === 'system') void applySystemAccentColor(state, colors)
      else applyPaletteColor(state, colors, normalizePrimaryColor(primaryColor))
    },
    'apply-neutral-tone': ({ neutralTone }) => {
      colors.neutral = NEUTRAL_TONE_PALETTES[normalizeNeutralTone(neutralTone)].scale
    },
    // These two follow the draft by themselves, so that a choice shows before it is saved.
    'apply-color-scheme': () => void useColorScheme(),
    'apply-interface-zoom': () => {},
    // The window has no material of its own to show through.
    'apply-window-vibrancy': () => {},
  }
  for (const [key, { onChange }] of Object.entries(settingsSchema.entries))
    if (onChange)
      watch(
        () => state.settings[key as keyof AppSettings],
        () => effects[onChange](state.settings),
        { immediate: true },
      )
}
