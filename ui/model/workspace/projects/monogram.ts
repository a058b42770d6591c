import { contrastRatio } from '../../app/colors/color-palette.ts'
import { hslToHex, PALETTE_LIGHT_STEP } from '../../app/colors/light-colors.ts'
import { INK_PALETTE } from '../../app/colors/theme-palettes.ts'
import type { LogoClassification } from './logo-classification.ts'

/** Colours of projects without a logo, with their class names. Tailwind only finds class names that are written in full. */
const MONOGRAM_COLORS = [
  ['orange', 'bg-orange-400'],
  ['amber', 'bg-amber-400'],
  ['lime', 'bg-lime-400'],
  ['emerald', 'bg-emerald-400'],
  ['cyan', 'bg-cyan-400'],
  ['blue', 'bg-blue-400'],
  ['violet', 'bg-violet-400'],
  ['rose', 'bg-rose-400'],
] as const

/** The colour of a project without a logo. It depends only on the project's id, so it never changes. */
function monogramColor(key: string): (typeof MONOGRAM_COLORS)[number] {
  let hash = 0
  for (const character of key) hash = (hash * 31 + character.codePointAt(0)!) % 2 ** 32
  return MONOGRAM_COLORS[hash % MONOGRAM_COLORS.length]!
}

export function monogramLetter(name: string): string {
  return (/\p{L}/u.exec(name)?.[0] ?? '#').toUpperCase()
}
export function monogramColorClass(key: string): string {
  return monogramColor(key)[1]
}

/** The project's colour, adjusted until it is readable on the window frame. It comes from the logo, or else from the name. */
export function projectMonogramColor(
  key: string,
  scheme: 'dark' | 'light',
  classification: LogoClassification | null,
): string {
  const tint = classification?.kind === 'colored' ? classification.tint : null
  if (!tint) {
    const [name] = monogramColor(key)
    return `var(--color-${name}-${scheme === 'dark' ? 400 : PALETTE_LIGHT_STEP[name]})`
  }
  const background = INK_PALETTE[scheme === 'dark' ? '900' : '200']
  const isSeen = (l: number) => (contrastRatio(hslToHex({ ...tint, l }), background) ?? 0) >= 3.1
  let l = scheme === 'dark' ? 60 : 40
  while (l > 0 && l < 100 && !isSeen(l)) l += scheme === 'dark' ? 1 : -1
  return `hsl(${Math.round(tint.h)} ${Math.round(tint.s)}% ${l}%)`
}
