import type { AppState } from '@/model/app/app-state.ts'
import { buildPaletteFromHex } from '@/model/app/colors/color-palette.ts'
import { lightAccentStep } from '@/model/app/colors/light-colors.ts'
import {
  DEFAULT_PRIMARY_COLOR,
  nearestPaletteColorName,
  primaryColorHex,
} from '@/model/app/colors/theme-palettes.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export interface KitColors {
  primary: string
  neutral: string
}

/** Returns CSS variables for shades of the color. Null if the color is invalid. */
function buildPrimaryColorCss(hex: string): string | null {
  const palette = buildPaletteFromHex(hex)
  if (!palette) return null
  const steps = Object.entries(palette).map(([step, color]) => `--ui-color-primary-${step}: ${color};`)
  const light = `--ui-primary: var(--ui-color-primary-${lightAccentStep(palette)});`
  return `:root { ${steps.join(' ')} ${light} }\n:root.dark { --ui-primary: ${hex.trim().toLowerCase()}; }`
}

function findAccentStyle(): HTMLStyleElement | null {
  return document.head.querySelector<HTMLStyleElement>('style[data-system-accent]')
}
/** Applies an accent color. `name` is a color of the palette; for a custom color, the nearest one. */
function setResolvedPrimaryColor(
  state: AppState,
  colors: KitColors,
  name: string,
  accent: { hex: string; css: string } | null,
): void {
  let style = findAccentStyle()
  if (accent) {
    if (!style) {
      style = document.head.appendChild(document.createElement('style'))
      style.dataset.systemAccent = ''
    }
    if (style.textContent !== accent.css) style.textContent = accent.css
  } else style?.remove()
  state.resolvedPrimaryColor = name
  state.resolvedPrimaryColorHex = accent?.hex ?? primaryColorHex(name)
  colors.primary = name
}
export function applyPaletteColor(state: AppState, colors: KitColors, name: string): void {
  setResolvedPrimaryColor(state, colors, name, null)
}

/** Applies the accent color of the operating system, or the default color if it has none. */
export async function applySystemAccentColor(state: AppState, colors: KitColors): Promise<void> {
  const answer = hasBackend() ? await invokeBackend('get_system_accent_color').catch(() => null) : null
  if (state.settings.primaryColor !== 'system') return
  const hex = answer?.trim().toLowerCase() ?? ''
  const css = buildPrimaryColorCss(hex)
  const name = (css && nearestPaletteColorName(hex)) ?? DEFAULT_PRIMARY_COLOR
  setResolvedPrimaryColor(state, colors, name, css ? { hex, css } : null)
}
