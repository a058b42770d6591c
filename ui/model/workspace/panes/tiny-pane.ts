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
  /** Its colour in the person's palette, before any tone. */
  status?: ScriptStatus
  tone?: TinyPaneTone
}
export interface TinyPaneRow {
  text: string
  /** Drawn in place of an icon. */
  state?: TinyPaneState
  icon?: string
  /** The shape of a picture. */
  aspect?: { width: number; height: number }
  /** Initials. */
  avatar?: string
  dir?: string
  /** May take a second line. */
  wraps?: boolean
  meta?: string
  counts?: LineCounts
}
export interface TinyPanePillSpec {
  text: string
  /** Drawn in place of an icon. */
  state?: TinyPaneState
  icon?: string
  tone?: TinyPaneTone
}
/** One line as a terminal would show it. */
export interface TinyPaneWellSpec {
  parts: string[]
  separator?: string
  prefix?: string
  muted?: boolean
}
export interface TinyPaneFooterSpec {
  /** The last runs, oldest first. */
  runs?: ('succeeded' | 'failed' | 'other')[]
  text?: string
  counts?: LineCounts
  files?: number
  path?: string
  end?: string
}

/** What a small card tells of a pane that isn't on screen. */
export interface TinyPaneFacts {
  /** There was nothing more to know: the card needn't say that something is missing. */
  loaded?: boolean
  /** It is being read. */
  loading?: boolean
  label?: string
  statusMarker?: TaskStatusDisplay
  chip?: TinyPaneChipSpec
  /** Follows the chip's text where there is little room. */
  summary?: string
  /** What asks to be seen, by its chip. */
  attention?: 'warning' | 'error'
  caption?: string
  headline?: string
  headlineLines?: 2 | 3
  /** The first words of a longer text. */
  excerpt?: string
  well?: TinyPaneWellSpec
  stats?: { text: string; count: number; counts: LineCounts }[]
  rows?: TinyPaneRow[]
  /** The rows are commits along a line, the newest first. */
  isGraph?: boolean
  pills?: TinyPanePillSpec[]
  /** How many of its files were looked at. */
  progress?: { done: number; total: number }
  columns?: { id: string; label: string; count: number; display: TaskStatusDisplay }[]
  /** The first of a thread's sub-agents, and how many there are. */
  grid?: readonly SubagentCell[]
  gridTotal?: number
  /** Commands that go on behind a thread. */
  background?: readonly { command: string }[]
  /** Told in words where it is only drawn. */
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
/** A box of a picture's shape, small enough to stand in a row. */
export function fitAspect(width: number, height: number): { width: number; height: number } {
  const scale = ASPECT / Math.max(1, width, height)
  const fit = (side: number) => Math.max(3, Math.round(side * scale))
  return { width: fit(width), height: fit(height) }
}

const CELL = 7
/** How many cells fit beside the number of those that are left out. */
export function countGridCells(width: number, total: number): number {
  const fits = (room: number) => Math.max(0, Math.floor((room - 5) / CELL))
  return total <= fits(width) ? total : fits(width - Math.max(24, 6 * `${total}`.length + 10))
}

/** The end of a text, from the beginning of a word on. */
export function tailAtWord(text: string, limit = 600): string {
  if (text.length <= limit) return text.trim()
  const tail = text.slice(-limit)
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
