export type GlowCover = 'soft' | 'none'
export interface GlowParameters {
  /** 0: a small field, 1: a large surface, 2: the assistant's dock. */
  kind: 0 | 1 | 2
  /** How far the glow extends beyond the host, in pixels. */
  bleed: number
  /** Whether a face appears among the falling glyphs now and then. */
  face: boolean
}
const LARGE = ['pane', 'explorer', 'automation']

export function glowParameters(surface: string | undefined, cover: GlowCover = 'soft'): GlowParameters {
  const shown = surface ?? (cover === 'none' ? 'pane' : 'commit')
  return {
    kind: shown === 'dock' ? 2 : LARGE.includes(shown) ? 1 : 0,
    bleed: shown === 'dock' ? 6 : 8,
    face: shown === 'pane',
  }
}
/** Frames per second for all glows together. */
export function glowFrameRate(animating: number): number {
  if (animating <= 0) return 0
  return animating > 4 ? 30 : 60
}
