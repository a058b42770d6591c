import { getParentPath } from '@shared/paths.ts'
import type { SubagentCell } from '@shared/ai/thread-summary.ts'
import type { ScriptStatus } from '@/model/settings/status-colors.ts'
import type { TaskStatusDisplay } from '@/model/tasks/task-display.ts'

export type TinyPaneTone =
  | 'neutral'
  | 'primary'
  | 'success'
  | 'warning'
  | 'error'
  | 'info'
  | 'merged'
  | 'inProgress'
export type TinyPaneState = 'done' | 'running' | 'failed' | 'pending'
export interface LineCounts {
  additions: number
  deletions: number
}
export interface TinyPaneChipSpec {
  text: string
  icon?: string
  mono?: boolean
  /** Status with a colour that the person can configure. Takes precedence over `tone`. */
  status?: ScriptStatus
  tone?: TinyPaneTone
}
export interface TinyPaneRow {
  text: string
  state?: TinyPaneState
  icon?: string
  aspect?: { width: number; height: number }
  avatar?: string
  dir?: string
  wraps?: boolean
  meta?: string
  counts?: LineCounts
}
export interface TinyPanePillSpec {
  text: string
  state?: TinyPaneState
  icon?: string
  tone?: TinyPaneTone
}
/** A line in the style of a terminal. */
export interface TinyPaneWellSpec {
  parts: string[]
  separator?: string
  prefix?: string
  muted?: boolean
}
export interface TinyPaneFooterSpec {
  /** Results of the last runs, oldest first. */
  runs?: ('succeeded' | 'failed' | 'other')[]
  text?: string
  counts?: LineCounts
  files?: number
  path?: string
  end?: string
}

/** The content of a small preview card for a pane that isn't visible. */
export interface TinyPaneFacts {
  /** The data is complete, so an empty card needs no placeholder. */
  loaded?: boolean
  loading?: boolean
  label?: string
  statusMarker?: TaskStatusDisplay
  chip?: TinyPaneChipSpec
  /** Text that small layouts append to that of the chip. */
  summary?: string
  /** Highlights the card, depending on its chip. */
  attention?: 'warning' | 'error'
  caption?: string
  headline?: string
  headlineLines?: 2 | 3
  /** The beginning of a longer text. */
  excerpt?: string
  well?: TinyPaneWellSpec
  stats?: { text: string; count: number; counts: LineCounts }[]
  rows?: TinyPaneRow[]
  /** The rows are commits, drawn along a line with the newest first. */
  isGraph?: boolean
  pills?: TinyPanePillSpec[]
  progress?: { done: number; total: number }
  columns?: { id: string; label: string; count: number; display: TaskStatusDisplay }[]
  /** The first subagents of a thread; `gridTotal` is the number of all. */
  grid?: readonly SubagentCell[]
  gridTotal?: number
  background?: readonly { command: string }[]
  /** Text for screen readers where the card only draws. */
  accessibleSummary?: string
  strip?: { text: string; tone: 'warning' | 'error' | 'primary'; icon: string }
  footer?: TinyPaneFooterSpec
  placeholder?: { icon: string; text: string }
}

export function isTinyPaneContentEmpty(facts: TinyPaneFacts): boolean {
  const { loaded, headline, well, caption, placeholder, progress, strip } = facts
  const lists = [facts.rows, facts.pills, facts.stats, facts.columns]
  const isKnown = loaded || headline || well || caption || placeholder || progress || strip
  return !isKnown && !lists.some(list => list?.length)
}

export function tinyPaneAttention(chip: TinyPaneChipSpec | undefined): TinyPaneFacts['attention'] {
  if (chip?.status) return chip.status === 'failed' ? 'error' : undefined
  return chip?.tone === 'error' || chip?.tone === 'warning' ? chip.tone : undefined
}

const ASPECT = 14
/** Scales a picture's size down to a small box of the same shape. */
export function fitAspect(width: number, height: number): { width: number; height: number } {
  const scale = ASPECT / Math.max(1, width, height)
  const fit = (side: number) => Math.max(3, Math.round(side * scale))
  return { width: fit(width), height: fit(height) }
}

const CELL = 7
/** Number of cells that fit, leaving room for the count of the remaining ones if not all do. */
export function countGridCells(width: number, total: number): number {
  const fits = (room: number) => Math.max(0, Math.floor((room - 5) / CELL))
  return total <= fits(width) ? total : fits(width - Math.max(24, 6 * `${total}`.length + 10))
}

/** The end of a text, starting at a word. */
export function tailAtWord(text: string): string {
  if (text.length <= 600) return text.trim()
  const tail = text.slice(-600)
  return tail.slice(Math.max(0, tail.search(/\s/))).trim()
}

type ChangedFile = LineCounts & { path: string }
export function topChangedFiles(files: readonly ChangedFile[], limit = 3): TinyPaneRow[] {
  return files.slice(0, limit).map(({ path, additions, deletions }) => {
    const dir = getParentPath(path)
    return {
      text: dir === null ? path : path.slice(dir.length + 1),
      dir: dir ?? undefined,
      counts: { additions, deletions },
    }
  })
}
export function sumLineCounts(files: readonly LineCounts[]): LineCounts {
  const sum = { additions: 0, deletions: 0 }
  for (const { additions, deletions } of files) {
    sum.additions += additions
    sum.deletions += deletions
  }
  return sum
}
export function authorInitials(name: string): string {
  const words = name.split(/\s+/).filter(Boolean)
  return [words[0], words.length > 1 && words.at(-1)]
    .map(word => (word ? [...word][0]! : ''))
    .join('')
    .toUpperCase()
}
