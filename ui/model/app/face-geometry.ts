/*
 * Chooses and assembles the SVG paths of a status face for a mood, a pixel size and a tile.
 * `faceDrawing` maps the size to one of three levels of detail: the two larger ones are composed
 * of stroked lines with their own weights, and the smallest is a ready-made shape in much smaller
 * units. The `kind` of the result tells which of the two a renderer has got. A mood without
 * strokes gets the small shape at every size.
 */
import type { StatusFaceMood } from './status-moods.ts'

export type OpticalSize = 'micro' | 'small' | 'full'
function opticalSizeFor(pixels: number): OpticalSize {
  // 23 pixels give micro, 24 to 63 small, and 64 or more full.
  return pixels < 24 ? 'micro' : pixels < 64 ? 'small' : 'full'
}

/**
 * A mood's own parts. A `mouth` here replaces the shared one of the geometry, while the ears are
 * the same for all moods.
 */
interface Strokes {
  eyes?: string
  dots?: string
  mouth?: string
  cursor?: string
  sleep?: string
}
/**
 * `centerY` is the height in the drawing that ends up at the middle of the box. `moods` is
 * partial, so a mood may lack strokes.
 */
interface Geometry {
  weight: number
  dotWeight: number
  dotMouthWeight: number
  centerY: number
  scale: { squircle: number; none: number }
  ears: string
  mouth: string
  moods: Partial<Record<StatusFaceMood, Strokes>>
}

const FACE_FULL_GEOMETRY: Geometry = {
  weight: 8,
  dotWeight: 14,
  dotMouthWeight: 10,
  centerY: 97,
  scale: { squircle: 0.8, none: 1.2 },
  ears: 'M36 89 L58 45 L80 89 L120 89 L142 45 L164 89',
  mouth: 'M88 149 L112 149',
  moods: {
    brand: { eyes: 'M48 117 L76 133 L48 149 M152 117 L124 133 L152 149' },
    idle: { eyes: 'M48 133 L76 133 M124 133 L152 133', sleep: 'M168 6 L192 6 L168 32 L192 32' },
    running: { eyes: 'M48 117 L76 133 L48 149', cursor: 'M138 117 L138 149' },
    waiting: { dots: 'M62 133 L62 133.01 M138 133 L138 133.01' },
    done: { eyes: 'M48 145 L62 121 L76 145 M124 145 L138 121 L152 145', mouth: 'M100 151 L100 151.01' },
    failed: {
      eyes: 'M49 120 L75 146 M75 120 L49 146 M125 120 L151 146 M151 120 L125 146',
      mouth: 'M100 151 L100 151.01',
    },
  },
}
const FACE_SMALL_GEOMETRY: Geometry = {
  weight: 12,
  dotWeight: 18,
  dotMouthWeight: 14,
  centerY: 92,
  scale: { squircle: 0.9, none: 1.18 },
  ears: 'M30 72 L56 28 L82 72 L118 72 L144 28 L170 72',
  mouth: 'M90 156 L110 156',
  moods: {
    brand: { eyes: 'M40 112 L74 134 L40 156 M160 112 L126 134 L160 156' },
    idle: { eyes: 'M40 134 L74 134 M126 134 L160 134' },
    running: { eyes: 'M40 112 L74 134 L40 156', cursor: 'M143 112 L143 156' },
    waiting: { dots: 'M57 134 L57 134.01 M143 134 L143 134.01' },
    done: { eyes: 'M40 148 L57 122 L74 148 M126 148 L143 122 L160 148', mouth: 'M100 158 L100 158.01' },
    failed: {
      eyes: 'M42 119 L72 149 M72 119 L42 149 M128 119 L158 149 M158 119 L128 149',
      mouth: 'M100 158 L100 158.01',
    },
  },
}

/**
 * These pieces start with an absolute move and end closed, so they can be joined into one path in
 * any order.
 */
const HEAD = 'M3 3L5 5H11L13 3V6H3Z'
const MOUTH = 'M7 11H9V12H7Z'
const LEFT_EYE = 'M3 7H5L7.5 9.5L5 12H3L5.5 9.5Z'
interface MicroDrawing {
  fill: string
  stroke?: string
  cursor?: string
}
/**
 * Has to cover every mood, because it is also what `faceDrawing` falls back to.
 */
const FACE_MICRO_GEOMETRY: Record<StatusFaceMood, MicroDrawing> = {
  brand: { fill: `${HEAD}${LEFT_EYE}M13 7H11L8.5 9.5L11 12H13L10.5 9.5Z${MOUTH}` },
  idle: { fill: `${HEAD}M3 9H7V10H3ZM9 9H13V10H9Z${MOUTH}` },
  running: { fill: `${HEAD}${LEFT_EYE}${MOUTH}`, cursor: 'M10 7H13V12H10Z' },
  waiting: { fill: `${HEAD}M3 9A2 2 0 1 0 7 9A2 2 0 1 0 3 9ZM9 9A2 2 0 1 0 13 9A2 2 0 1 0 9 9Z${MOUTH}` },
  done: {
    fill: `${HEAD}${MOUTH}`,
    stroke: 'M3.5 10V9A1.5 1.5 0 0 1 6.5 9V10M9.5 10V9A1.5 1.5 0 0 1 12.5 9V10',
  },
  failed: { fill: `${HEAD}M7 12H9V13H7Z`, stroke: 'M3 7L7 11M7 7L3 11M9 7L13 11M13 7L9 11' },
  plan: {
    fill: 'M4 9H5V10H4ZM7 10H8V11H7Z',
    stroke:
      'M2.5 4.5L6.5 3.5L9.5 4.5L13.5 3.5V11.5L9.5 12.5L6.5 11.5L2.5 12.5ZM6.5 3.5V11.5M9.5 4.5V12.5M10.5 6L12.5 8M12.5 6L10.5 8',
  },
}

/** The tile behind the face: a superellipse in a box of 200 × 200. */
export const SQUIRCLE_OUTLINE = `M${Array.from({ length: 96 }, (_, k) => {
  const t = (k * 3.75 * Math.PI) / 180
  const at = (v: number) => (100 + 100 * Math.sign(v) * Math.abs(v) ** 0.4).toFixed(1)
  return `${at(Math.cos(t))} ${at(Math.sin(t))}`
}).join('L')}Z`

export type FaceDrawing =
  | ({ kind: 'micro' } & MicroDrawing)
  | { kind: 'strokes'; transform: string; lines: { path: string; weight: number; cursor?: boolean }[] }

export function faceDrawing(mood: StatusFaceMood, size: number, tile: 'none' | 'squircle'): FaceDrawing {
  const optical = opticalSizeFor(size)
  const geometry = optical === 'small' ? FACE_SMALL_GEOMETRY : FACE_FULL_GEOMETRY
  const strokes = geometry.moods[mood]
  // `plan` has no strokes in either geometry, so it leaves here even at 100 pixels.
  if (optical === 'micro' || !strokes) return { kind: 'micro', ...FACE_MICRO_GEOMETRY[mood] }
  const { weight, dotWeight, dotMouthWeight, centerY, scale, ears, mouth } = geometry
  // The transform applies from right to left: centre to origin, scale, then to the middle at 100.
  // On a full face with a squircle, y 149 becomes (149 − 97) × 0.8 + 100 = 141.6. Absent parts
  // become empty paths, which the filter drops. A mood's own mouth is a dot and takes the dot
  // weight; the sleep sign is thinner, 8 × 0.625 = 5.
  return {
    kind: 'strokes',
    transform: `translate(100 100) scale(${scale[tile]}) translate(-100 -${centerY})`,
    lines: [
      { path: ears, weight },
      { path: strokes.eyes ?? '', weight },
      { path: strokes.mouth ?? mouth, weight: strokes.mouth ? dotMouthWeight : weight },
      { path: strokes.dots ?? '', weight: dotWeight },
      { path: strokes.cursor ?? '', weight, cursor: true },
      { path: strokes.sleep ?? '', weight: weight * 0.625 },
    ].filter(({ path }) => path),
  }
}
