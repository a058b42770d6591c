import { watch } from 'vue'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { buildPaletteFromHex } from '@/model/app/color-palette.ts'
import {
  DEFAULT_PRIMARY_COLOR,
  nearestPaletteColorName,
  NEUTRAL_TONE_PALETTES,
  normalizeNeutralTone,
  normalizePrimaryColor,
  primaryColorHex,
} from '@/model/app/theme-palettes.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { applyInterfaceZoom, normalizeInterfaceZoom } from '@/settings/interface-zoom.ts'
import type { SettingsEffect } from '@/settings/schema-engine.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { lightAccentStep } from '@/model/app/light-colors.ts'
import { useColorScheme } from './useColorScheme.ts'

/** The colour roles that the interface kit paints with. */
export interface KitColors {
  primary: string
  neutral: string
}

const ACCENT_STYLE = 'orvo-system-accent'

/** A palette around a colour that has no name; null when it is no colour. */
export function buildPrimaryColorCss(hex: string): string | null {
  const palette = buildPaletteFromHex(hex)
  if (!palette) return null
  const steps = Object.entries(palette).map(([step, color]) => `--ui-color-primary-${step}: ${color};`)
  const light = `--ui-primary: var(--ui-color-primary-${lightAccentStep(palette)});`
  return `:root { ${steps.join(' ')} ${light} }\n:root.dark { --ui-primary: ${hex.trim().toLowerCase()}; }`
}

/** Lets what the person has chosen take effect, at once and after every change. */
export function installSettingsEffects(state: AppState, colors: KitColors): void {
  function setPrimary(name: string, hex = primaryColorHex(name)): void {
    state.resolvedPrimaryColor = name
    state.resolvedPrimaryColorHex = hex
    colors.primary = name
  }
  async function followSystemAccent(): Promise<void> {
    const accent = (await invokeBackend('get_system_accent_color').catch(() => null))?.trim().toLowerCase()
    if (state.settings.primaryColor !== 'system') return
    const css = accent ? buildPrimaryColorCss(accent) : null
    document.getElementById(ACCENT_STYLE)?.remove()
    if (!accent || !css) return setPrimary(DEFAULT_PRIMARY_COLOR)
    document.head.append(
      Object.assign(document.createElement('style'), { id: ACCENT_STYLE, textContent: css }),
    )
    setPrimary(nearestPaletteColorName(accent) ?? DEFAULT_PRIMARY_COLOR, accent)
  }
  window.addEventListener('focus', () => {
    if (state.settings.primaryColor === 'system') void followSystemAccent()
  })

  const effects: Record<SettingsEffect, (settings: AppSettings) => void> = {
    'apply-primary-color': ({ primaryColor }) => {
      if (primaryColor === 'system') return void followSystemAccent()
      document.getElementById(ACCENT_STYLE)?.remove()
      setPrimary(normalizePrimaryColor(primaryColor))
    },
    'apply-neutral-tone': ({ neutralTone }) => {
      colors.neutral = NEUTRAL_TONE_PALETTES[normalizeNeutralTone(neutralTone)].scale
    },
    'apply-color-scheme': () => void useColorScheme(),
    'apply-interface-zoom': ({ interfaceZoom }) =>
      void applyInterfaceZoom(normalizeInterfaceZoom(interfaceZoom)),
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
