/*
 * Chooses a background on which a logo stands out. One pass over the pixels checks whether the
 * border is uniform, counts dark and light pixels and collects hues in weighted buckets. The
 * resulting kind and tint are then combined with the project's setting and the colour scheme to
 * give a CSS colour.
 */
import type { ProjectLogoTileBackground } from '@shared/contract/workspace.ts'

export interface LogoClassification {
  /** A "fullBleed" logo fills its square. The others need a tile with enough contrast. */
  kind: 'fullBleed' | 'dark' | 'light' | 'colored'
  /** Dominant colour: hue in degrees, saturation in percent. */
  tint: { h: number; s: number } | null
}

const BUCKET_DEGREES = 15
const MOSTLY = 0.7

/**
 * `chroma` must not be 0. Adding 360 keeps the hue positive: red 1, green 0 and blue 0.5 give -30,
 * which becomes 330.
 */
function hueOf([r, g, b]: [number, number, number], max: number, chroma: number): number {
  const sixth = max === r ? (g - b) / chroma : max === g ? (b - r) / chroma + 2 : (r - g) / chroma + 4
  return (sixth * 60 + 360) % 360
}

/** Classifies a logo by its RGBA bytes. */
export function classifyLogoPixels(
  pixels: ArrayLike<number>,
  width: number,
  height: number,
): LogoClassification {
  const colored: LogoClassification = { kind: 'colored', tint: null }
  if (width < 1 || height < 1 || pixels.length < width * height * 4) return colored
  const buckets = Array.from({ length: 360 / BUCKET_DEGREES }, () => ({ weight: 0, h: 0, s: 0 }))
  let fullBleed = true
  let [opaque, dark, light] = [0, 0, 0]
  for (let i = 0; i < width * height; i++) {
    const [x, y] = [i % width, Math.floor(i / width)]
    const rgb = [0, 1, 2].map(c => pixels[i * 4 + c]!) as [number, number, number]
    const alpha = pixels[i * 4 + 3]!
    const onBorder = x === 0 || y === 0 || x === width - 1 || y === height - 1
    // Border pixels are compared with the top left one. This has to happen before transparent
    // pixels are skipped, or a clear border would go unnoticed.
    if (onBorder && (alpha < 245 || rgb.some((value, c) => Math.abs(value - pixels[c]!) > 24)))
      fullBleed = false
    if (alpha < 128) continue
    opaque++
    const [max, min] = [Math.max(...rgb) / 255, Math.min(...rgb) / 255]
    if (max < 0.25) dark++
    if (min > 0.81) light++
    const chroma = max - min
    if (chroma < 0.08) continue
    const h = hueOf(rgb.map(value => value / 255) as [number, number, number], max, chroma)
    // The divisor is 0 only for pure black or white, which the chroma check has already skipped.
    const s = (chroma / (1 - Math.abs(max + min - 1))) * 100
    const weight = (alpha / 255) * s
    const bucket = buckets[Math.floor(h / BUCKET_DEGREES)]!
    bucket.weight += weight
    bucket.h += h * weight
    bucket.s += s * weight
  }
  if (fullBleed) return { kind: 'fullBleed', tint: null }
  if (opaque && dark / opaque >= MOSTLY) return { kind: 'dark', tint: null }
  if (opaque && light / opaque >= MOSTLY) return { kind: 'light', tint: null }
  // Averaging within a single bucket avoids the jump at 360 degrees: hues 355 and 5 are never
  // averaged to 180.
  const { weight, h, s } = buckets.reduce((best, next) => (next.weight > best.weight ? next : best))
  return weight ? { kind: 'colored', tint: { h: h / weight, s: s / weight } } : colored
}

export function logoTileBackground(
  classification: LogoClassification | null,
  background: ProjectLogoTileBackground,
  scheme: 'dark' | 'light',
): string {
  const { kind, tint } = classification ?? { kind: 'colored', tint: null }
  if (background === 'none' || (background === 'auto' && kind === 'fullBleed')) return 'transparent'
  if (background === 'light' || (background === 'auto' && kind === 'dark')) return 'var(--color-neutral-100)'
  if (background === 'dark' || kind === 'light') return 'var(--color-neutral-900)'
  if (!tint) return 'var(--ui-bg-elevated)'
  // With hue 210 and saturation 80, the dark scheme gives `hsl(210 55% 15%)`.
  const saturation = Math.round(Math.min(55, tint.s))
  return `hsl(${Math.round(tint.h)} ${saturation}% ${scheme === 'dark' ? 15 : 92}%)`
}
