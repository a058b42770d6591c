/*
 * Words the heading of a group of steps from its kind. activityGroupTitle handles most kinds
 * itself and passes exploring and editing on to functions that look at all the steps. Elsewhere
 * the first step often speaks for the rest, which relies on the grouping to put only similar steps
 * together, such as MCP calls with the same server and family. Titles come in a finished and an
 * ongoing form, and the summary may be empty.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import { type ActivityStep, isUndone, type ToolStep } from './activity-steps.ts'

export type ActivityGroupKind = 'app' | 'thread' | 'explore' | 'edit' | 'run' | 'mcp' | 'browser' | 'other'
/**
 * The liveTitle is the ongoing form, as 'Editing' for 'Edited'. Kinds with a single wording repeat
 * the title there.
 */
export interface ActivityTitle {
  title: string
  liveTitle: string
  summary: string
}

const MAX_NAMES = 3
/**
 * Thoughts come either as reasoning or as calls to a thinking tool, and titles treat both alike.
 */
const isThought = (step: ActivityStep) => step.type === 'reasoning' || step.presentation.kind === 'think'
/**
 * Drops empty and missing texts and keeps the rest in order of first appearance.
 */
const distinct = (texts: readonly (string | null | undefined)[]) => [
  ...new Set(texts.filter((text): text is string => !!text)),
]
const toolSteps = (steps: readonly ActivityStep[]) =>
  steps.filter((step): step is ToolStep => step.type === 'tool')
export function baseName(path: string): string {
  // Accepts both kinds of slash and skips empty pieces, so 'src/lib/' gives 'lib'. A path of
  // slashes alone has no piece left and is returned whole.
  return path.split(/[/\\]/).findLast(Boolean) ?? path
}

function exploreTitle(steps: readonly ActivityStep[]): ActivityTitle {
  const tools = toolSteps(steps)
  if (steps.every(isThought)) {
    const labels = tools.map(({ presentation }) => presentation.label)
    // A label that only says 'Thought' would repeat the title. Reasoning steps have no label, so a
    // group of them has an empty summary.
    const thoughts = labels.filter(label => label.trim().toLowerCase() !== 'thought')
    return { title: 'Thought', liveTitle: 'Thinking', summary: distinct(thoughts).join(', ') }
  }
  const rest = tools.filter(step => !isThought(step))
  const reads = rest.filter(({ presentation }) => presentation.kind === 'read').length
  // An explore group holds only reads, searches and thoughts, so whatever is neither a thought nor
  // a read is a search.
  const searches = rest.length - reads
  // A count of 0 is falsy and is filtered out below, so three reads and one search give 'read 3
  // files, searched 1 pattern'.
  const pieces = [
    reads && `read ${pluralizeCount(reads, 'file')}`,
    searches && `searched ${pluralizeCount(searches, 'pattern')}`,
    steps.some(isThought) && 'thought',
  ]
  return { title: 'Explored', liveTitle: 'Exploring', summary: pieces.filter(Boolean).join(', ') }
}
function editTitle(steps: readonly ActivityStep[]): ActivityTitle {
  const tools = toolSteps(steps)
  const done = tools.filter(step => !isUndone(step))
  // Undone edits are named only if no edit went through, so that the heading still says which
  // files were meant.
  const paths = (done.length ? done : tools).flatMap(({ part, presentation }) =>
    part.diffs.length ? part.diffs.map(({ path }) => path) : [presentation.target],
  )
  // Duplicates are removed again after shortening, because 'src/alpha' and 'lib/alpha' both become
  // 'alpha'.
  const names = distinct(distinct(paths).map(baseName))
  // With five names this is 2, giving 'a, b, c +2'; with three or fewer it isn't positive and
  // nothing is added.
  const more = names.length - MAX_NAMES
  const summary = names.slice(0, MAX_NAMES).join(', ') + (more > 0 ? ` +${more}` : '')
  return { title: 'Edited', liveTitle: 'Editing', summary }
}

export function activityGroupTitle(kind: ActivityGroupKind, steps: readonly ActivityStep[]): ActivityTitle {
  const { length } = steps
  const first = steps[0]?.type === 'tool' ? steps[0].presentation : null
  const target = first?.target ?? ''
  const both = (title: string, summary: string) => ({ title, liveTitle: title, summary })
  switch (kind) {
    case 'app':
      return both(`Did ${pluralizeCount(length, 'thing')}`, '')
    case 'explore':
      return exploreTitle(steps)
    case 'edit':
      return editTitle(steps)
    case 'run':
      return {
        title: 'Ran',
        liveTitle: 'Running',
        summary: length > 1 ? pluralizeCount(length, 'command') : target,
      }
    case 'browser':
      return {
        title: 'Browsed',
        liveTitle: 'Browsing',
        summary: length > 1 ? pluralizeCount(length, 'action') : target || (first?.label ?? ''),
      }
    case 'mcp': {
      const presentations = toolSteps(steps).map(({ presentation }) => presentation)
      // Without a family, the server is the title and the labels are listed. With one, a single
      // call is worded by its own verb and target, and several are counted, with their distinct
      // verbs as the summary.
      if (!first?.family)
        return both(first?.server || 'MCP', distinct(presentations.map(({ label }) => label)).join(', '))
      if (length === 1) return { title: first.verb, liveTitle: first.liveVerb, summary: target }
      return both(
        `${length} ${first.family} actions`,
        distinct(presentations.map(({ verb }) => verb)).join(', '),
      )
    }
    // Serves the kinds 'thread' and 'other'. Only a fetch has separate finished and ongoing
    // wordings; the rest use the label of the first call for both.
    default: {
      const isFetch = first?.kind === 'fetch'
      const title = (isFetch ? first.verb : first?.label) ?? ''
      const summary = length > 1 ? pluralizeCount(length, 'call') : target
      return { title, liveTitle: isFetch ? first.liveVerb : title, summary }
    }
  }
}
