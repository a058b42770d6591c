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

/** Applies the zoom that is chosen in the settings dialog, so that the person sees it before it is saved. */
function syncInterfaceZoom(state: AppState): void {
  watch(
    // Until the settings are loaded, the window keeps the zoom with which it was opened.
    () => (state.ready ? normalizeInterfaceZoom(state.settingsDraft.interfaceZoom) : null),
    factor => factor !== null && void applyInterfaceZoom(factor),
    { immediate: true },
  )
}

export function installSettingsEffects(state: AppState, colors: KitColors): void {
  // The system's accent color may have changed while the window was in the background.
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
    // The color scheme and the zoom already follow the unsaved choice in the settings, so there is little to do after a save.
    'apply-color-scheme': () => void useColorScheme(),
    'apply-interface-zoom': () => {},
    // The window doesn't support this effect.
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
