import { CONTRAST_BACKGROUNDS, contrastRatio, normalizeHexColor } from '@/model/app/colors/color-palette.ts'

/** Splits a hex colour into red, green and blue; null if it is invalid. */
function parseHexColor(color: string): [number, number, number] | null {
  const hex = normalizeHexColor(color)
  return hex
    ? ([1, 3, 5].map(start => parseInt(hex.slice(start, start + 2), 16)) as [number, number, number])
    : null
}

/** Black or white, depending on the luminance of the label's colour. */
function labelTextColor([red, green, blue]: readonly [number, number, number]): string {
  const luminance = (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255
  return luminance > 0.6 ? '#000000' : '#ffffff'
}

/** Colours for a label's badge; null if the label has no valid colour. */
export function labelBadgeStyle(color: string): { backgroundColor: string; color: string } | null {
  const rgb = parseHexColor(color)
  return rgb && { backgroundColor: normalizeHexColor(color)!, color: labelTextColor(rgb) }
}

/** Whether a label's colour is too light for a light theme. */
export function isLowContrastLabel(color: string, scheme: 'light' | 'dark'): boolean {
  const hex = normalizeHexColor(color)
  if (!hex || scheme === 'dark') return false
  return ['#FFFFFF', CONTRAST_BACKGROUNDS.light].some(paper => (contrastRatio(hex, paper) ?? 0) < 3)
}
