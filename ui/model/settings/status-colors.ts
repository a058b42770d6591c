/*
 * Holds the colours and labels of script statuses and turns them into styles. Saved values are
 * first completed by `normalizeStatusColors`; the style functions then adjust a colour for the
 * dark or light scheme at the moment of use, so the stored colour stays independent of the scheme.
 * The contrast warning measures the same adjusted colours.
 */
import type { StatusColors } from '@shared/settings/app-settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import {
  adjustColorForScheme,
  BRAND_PALETTE,
  CONTRAST_BACKGROUNDS,
  contrastRatio,
  GREY,
  hexColorOr,
  hexToRgba,
  MINIMUM_CONTRAST,
} from '../app/colors/color-palette.ts'

export type ScriptStatus = keyof StatusColors
type Scheme = 'dark' | 'light'

export const DEFAULT_STATUS_COLORS: Readonly<StatusColors> = {
  idle: GREY['600'],
  running: BRAND_PALETTE['400'],
  succeeded: '#34D399',
  failed: '#FB7185',
  stopped: '#FCD34D',
}
export const STATUS_COLOR_SWATCHES = [
  GREY['600'],
  BRAND_PALETTE['400'],
  '#38BDF8',
  '#22D3EE',
  '#34D399',
  '#A3E635',
  '#FCD34D',
  '#FB923C',
  '#FB7185',
]
/** The defaults in settings that were saved before the brand colour was introduced. */
export const LEGACY_STATUS_COLORS: Partial<StatusColors> = { idle: '#52525B', running: '#38BDF8' }

const LABELS: Record<ScriptStatus, string> = {
  idle: 'Idle',
  running: 'Running',
  succeeded: 'Succeeded',
  failed: 'Failed',
  stopped: 'Stopped',
}
/**
 * The key order of `LABELS` is the order of this list.
 */
export const SCRIPT_STATUSES = Object.keys(LABELS) as ScriptStatus[]
export function scriptStatusLabel(status: string): string {
  // A status without a label reads as Stopped.
  return LABELS[status as ScriptStatus] ?? LABELS.stopped
}

/**
 * Takes each status separately, so one bad value falls back to its own default and the others are
 * kept. Input that isn't a plain record gives all defaults, and unknown keys are dropped.
 */
export function normalizeStatusColors(raw: unknown): StatusColors {
  const source = isPlainRecord(raw) ? raw : {}
  const colors = SCRIPT_STATUSES.map(status => [
    status,
    hexColorOr(source[status], DEFAULT_STATUS_COLORS[status]),
  ])
  return Object.fromEntries(colors) as StatusColors
}

function schemeContrastRatio(color: string, scheme: Scheme): number | null {
  return contrastRatio(adjustColorForScheme(color, scheme), CONTRAST_BACKGROUNDS[scheme])
}
/** The contrast of a colour in the scheme where it is lower, light or dark. */
function lowestStatusContrast(color: string): number | null {
  // A null ratio becomes an empty array, which `flatMap` removes; `Math.min` would otherwise treat
  // null as 0.
  const ratios = (['dark', 'light'] as const).flatMap(scheme => schemeContrastRatio(color, scheme) ?? [])
  return ratios.length ? Math.min(...ratios) : null
}
/** Warns about a status colour with low contrast, but not about the default one, whose low contrast is intended. */
export function statusColorContrastWarning(status: ScriptStatus, color: string): string {
  if (hexColorOr(color, '') === hexColorOr(DEFAULT_STATUS_COLORS[status], '')) return ''
  const lowest = lowestStatusContrast(color)
  // No warning if no ratio could be computed, or if it is exactly the minimum.
  if (lowest === null || lowest >= MINIMUM_CONTRAST) return ''
  return `${LABELS[status]} may be hard to see against the background (${lowest.toFixed(2)}:1 contrast).`
}

export function statusChipStyle(
  colors: StatusColors,
  status: ScriptStatus,
  scheme: Scheme,
): Record<string, string> {
  // The ring is made from the adjusted colour, so it matches the background in both schemes.
  const color = adjustColorForScheme(colors[status], scheme)
  return { backgroundColor: color, '--tw-ring-color': hexToRgba(color, 0.1) }
}
export function statusTextStyle(
  colors: StatusColors,
  status: ScriptStatus,
  scheme: Scheme,
): Record<string, string> {
  return { color: adjustColorForScheme(colors[status], scheme) }
}
