export interface SheetPose {
  x: number
  y: number
  rotation: number
  scale: number
}
interface Keyframe {
  /** Milliseconds since the start. */
  at: number
  pose: SheetPose
  opacity: number
  easing?: string
}

export const SHEETS = 9
export const SLOT = { width: 36, height: 46 }
export const PILE = { width: 104 }
const GAP = 12
const LANE_HEIGHT = 48
const SORTED_SCALE = 0.7
const INSET = (LANE_HEIGHT - SLOT.height * SORTED_SCALE) / 2
const TONES = ['var(--ui-primary)', 'var(--ui-warning)', 'var(--ui-success)']
export const LANES = TONES.map((color, i) => ({
  color,
  left: PILE.width + GAP,
  top: i * (LANE_HEIGHT + GAP),
  width: 178.9,
}))

/** The animation sorts sheets from a pile into lanes. These are the offset and rotation of each sheet on the pile. */
const SCATTER = [
  [0, 0, -4],
  [3, -2, 3],
  [-2, 2, -2],
  [2, 1, 5],
  [-3, -1, -5],
  [1, 3, 2],
  [-1, -3, -3],
  [3, 2, 4],
  [-2, 0, -1],
] as const
const READ: SheetPose = { x: 32, y: 43, rotation: 0, scale: 1.12 }
const piled = (index: number): SheetPose => {
  const [x, y, rotation] = SCATTER[index]!
  return { x: 34 + x, y: 61 + y, rotation, scale: 1 }
}
export const SORTED: readonly SheetPose[] = SCATTER.map((_, index) => {
  const lane = LANES[index % LANES.length]!
  const slot = Math.floor(index / LANES.length)
  const x = lane.left + INSET + slot * (SLOT.width * SORTED_SCALE + INSET)
  return { x, y: lane.top + INSET, rotation: 0, scale: SORTED_SCALE }
})

const EASE = 'cubic-bezier(0.2, 0.8, 0.2, 1)'
const [CLEAR_MS, BACK_MS, END_MS] = [7700, 8200, 9000]
const startOf = (index: number) => 600 + 700 * index
/** The sheet takes the colour of its lane while it is read. */
export function toneKeyframes(index: number): { at: number; opacity: number }[] {
  const start = startOf(index)
  return [
    { at: 0, opacity: 0 },
    { at: start + 140, opacity: 0 },
    { at: start + 350, opacity: 1 },
    { at: BACK_MS, opacity: 1 },
    { at: BACK_MS + 1, opacity: 0 },
    { at: END_MS, opacity: 0 },
  ]
}
/** A line moves over the sheet from top to bottom while it is read. */
export function sweepKeyframes(index: number): { at: number; y: number; opacity: number }[] {
  const start = startOf(index)
  return [
    { at: 0, y: -8, opacity: 0 },
    { at: start, y: -8, opacity: 0 },
    { at: start + 70, y: 0, opacity: 1 },
    { at: start + 350, y: SLOT.height, opacity: 0 },
    { at: END_MS, y: SLOT.height, opacity: 0 },
  ]
}
/** The sheet is taken from the pile, read and put into its lane. At the end, all sheets return to the pile. */
export function sheetKeyframes(index: number): Keyframe[] {
  const [pile, sorted] = [piled(index), SORTED[index]!]
  const start = startOf(index)
  const back = BACK_MS + (SHEETS - 1 - index) * 40
  return [
    { at: 0, pose: pile, opacity: 1 },
    { at: start, pose: pile, opacity: 1, easing: EASE },
    { at: start + 350, pose: READ, opacity: 1, easing: EASE },
    { at: start + 750, pose: sorted, opacity: 1 },
    { at: CLEAR_MS, pose: sorted, opacity: 1, easing: 'ease-in' },
    { at: BACK_MS, pose: { ...sorted, y: sorted.y + 4 }, opacity: 0 },
    { at: back + 1, pose: { ...pile, y: pile.y - 10 }, opacity: 0, easing: EASE },
    { at: Math.min(back + 400, END_MS - 1), pose: pile, opacity: 1 },
    { at: END_MS, pose: pile, opacity: 1 },
  ]
}
