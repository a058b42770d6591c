/*
 * Turns a call of a thread-changing tool into an icon, a line of text and an optional detail.
 * `threadActionSentence` picks a triple of verb forms by the tool's name, and `phaseLabel` chooses
 * the form that fits the phase. The arguments add what follows the verb: names of options or
 * settings are looked up in the caller's labels first and fall back to the raw or a reworded
 * value. Arguments are unchecked input, so they pass through `written`, `answerText` or explicit
 * comparisons before they are shown. Nothing is stored between calls.
 */
import { isRecord, type Fields } from '../tool-values.ts'

/** Phase of a tool call. "intent" means that the turn ended before the call did anything. */
export type ActionPhase = 'intent' | 'running' | 'done' | 'failed'
/**
 * `detail` holds text that doesn't belong in the line, such as feedback or a long answer. It is
 * null if there is none.
 */
export interface ActionSentence {
  icon: string
  text: string
  detail: { label: string; text: string } | null
}
/**
 * Lookups that the caller supplies: `options` by option id, `queue` by the id of a queued message.
 * `setting` returns null for a value that it has no name for.
 */
export interface ActionLabels {
  options: ReadonlyMap<string, string>
  queue: ReadonlyMap<string, string>
  setting: (name: string, value: string) => string | null
}
/**
 * The order is fixed, since `phaseLabel` destructures by position and `combine` reads by index.
 */
type Triple = readonly [present: string, progressive: string, past: string]

const lowerFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1)
/**
 * Blank strings and values of other types count as absent, so callers need only one null check.
 */
const written = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() ? value.trim() : null

/**
 * There is no separate form for a failure. It is built from the present form: "Stop turn" becomes
 * "Couldn't stop turn".
 */
function phaseLabel([present, progressive, past]: Triple, phase: ActionPhase): string {
  const labels = {
    intent: present,
    running: progressive,
    done: past,
    failed: `Couldn't ${lowerFirst(present)}`,
  }
  return labels[phase]
}

/** Returns a label for each change that an `update_thread` call makes. */
function updateThreadLabels({ archived, pinned, title }: Fields): Triple[] {
  // A blank title gives null, so it adds no rename.
  const name = written(title)
  const triples: Triple[] = []
  if (name) triples.push([`Rename to “${name}”`, `Renaming to “${name}”`, `Renamed to “${name}”`])
  // The flags are compared with true and false because an absent flag means no change and must not
  // read as "Restore" or "Unpin".
  if (archived === true) triples.push(['Archive', 'Archiving', 'Archived'])
  if (archived === false)
    triples.push(['Restore from archive', 'Restoring from archive', 'Restored from archive'])
  if (pinned === true) triples.push(['Pin', 'Pinning', 'Pinned'])
  if (pinned === false) triples.push(['Unpin', 'Unpinning', 'Unpinned'])
  return triples
}
/**
 * Merges several changes into one triple, form by form, so that the phase can still be chosen
 * later. Null for no changes lets the caller use a general label.
 */
function combine(triples: readonly Triple[]): Triple | null {
  if (!triples.length) return null
  // Only the first part keeps its capital: "Renaming to “A”" and "Archiving" give "Renaming to
  // “A”, archiving".
  const form = (index: 0 | 1 | 2) =>
    triples.map((triple, i) => (i ? lowerFirst(triple[index]) : triple[index])).join(', ')
  return [form(0), form(1), form(2)]
}

/**
 * Last resort for an option id without a label: "allow_allEdits" becomes "allow all Edits" and
 * then "allow all edits".
 */
function readable(id: string): string {
  const words = id.replace(/[_-]+/g, ' ').replace(/([a-z\d])([A-Z])/g, '$1 $2')
  // An id made only of separators, such as "__", would leave nothing, so it is returned as it is.
  return words.trim().toLowerCase() || id
}

function plain(value: unknown): string {
  // Handled before `JSON.stringify`, which would write null as "null" and return undefined, not a
  // string, for undefined.
  if (value === null || value === undefined) return ''
  return typeof value === 'string' ? value : JSON.stringify(value)
}
/**
 * Accepts an answer as a single value, a list or a record by question. A record gives one line per
 * entry, so `{ a: 1, b: [2, 3] }` becomes "a: 1" and "b: 2, 3" on separate lines.
 */
function answerText(answer: unknown): string {
  if (Array.isArray(answer)) return answer.map(plain).join(', ')
  if (!isRecord(answer)) return plain(answer)
  const valueText = (value: unknown) => (Array.isArray(value) ? value.map(plain).join(', ') : plain(value))
  return Object.entries(answer)
    .map(([key, value]) => `${key}: ${valueText(value)}`)
    .join('\n')
}
/**
 * Counted in code points and inclusive: an answer of exactly 60 still stays in the line.
 */
const MAX_INLINE_ANSWER = 60

/**
 * Pairs an argument with the word shown for it. The order here is the order in the sentence,
 * whatever order the agent sent.
 */
const SETTINGS: readonly (readonly [argument: string, word: string])[] = [
  ['mode', 'mode'],
  ['model', 'model'],
  ['effort', 'effort'],
  ['speed', 'speed'],
  ['permissionMode', 'permissions'],
  ['provider', 'agent'],
]
/**
 * Returns one phrase for each setting that the call changes, and an empty list if it names none.
 */
function settingChanges(fields: Fields, labels: ActionLabels): string[] {
  const changes = SETTINGS.flatMap(([argument, word]) => {
    // Null is a real value for the speed and stands for "standard". For the other settings null
    // means no change, as does a speed that is absent.
    const value = argument === 'speed' && fields.speed === null ? 'standard' : written(fields[argument])
    // The label is looked up by the argument's name, not by the word shown: `permissionMode` is
    // the key although the phrase says "permissions".
    return value ? [`${word} ${labels.setting(argument, value) ?? value}`] : []
  })
  const { extendedContext } = fields
  // False is a change too and reads "extended context off", so the type is tested instead of the
  // truth of the value.
  if (typeof extendedContext !== 'boolean') return changes
  return [...changes, `extended context ${extendedContext ? 'on' : 'off'}`]
}

const PLAN_ACTIONS: Readonly<Record<string, readonly [icon: string, triple: Triple]>> = {
  approve: ['i-lucide-check', ['Approve plan', 'Approving plan', 'Approved plan']],
  reject: ['i-lucide-x', ['Reject plan', 'Rejecting plan', 'Rejected plan']],
}
const QUEUE_ACTIONS: Readonly<Record<string, Triple>> = {
  clear: ['Clear queue', 'Clearing queue', 'Cleared queue'],
  remove: ['Remove queued message', 'Removing queued message', 'Removed queued message'],
}

/** Describes in one line what an agent did to another thread; null for tools that don't change one. */
export function threadActionSentence(
  tool: string,
  fields: Fields,
  output: unknown,
  phase: ActionPhase,
  labels: ActionLabels,
): ActionSentence | null {
  // Read before the switch because answers to plans and to permissions can both carry an option.
  const optionId = written(fields.optionId)
  // The option's own label wins, then the name of a permission mode with that id, then the
  // reworded id. Without an id this stays null and adds nothing to the line.
  const option =
    optionId &&
    (labels.options.get(optionId) ?? labels.setting('permissionMode', optionId) ?? readable(optionId))
  // Binds the current phase, so the cases below pass only verb forms. Null or empty extras are
  // filtered out, which avoids a dangling " · ".
  const sentence = (
    icon: string,
    triple: Triple,
    extra: string | null = null,
    detail: ActionSentence['detail'] = null,
  ): ActionSentence => ({
    icon,
    text: [phaseLabel(triple, phase), extra].filter(Boolean).join(' · '),
    detail,
  })

  switch (tool) {
    case 'respond_thread_plan': {
      const other = ['i-lucide-map', ['Respond to plan', 'Responding to plan', 'Responded to plan']] as const
      // A decision that is absent or not listed takes the neutral "Respond to plan" forms.
      const [icon, triple] = PLAN_ACTIONS[String(fields.decision)] ?? other
      const feedback = written(fields.feedback)
      return sentence(icon, triple, option, feedback ? { label: 'Feedback', text: feedback } : null)
    }
    case 'respond_thread_permission':
      return sentence(
        'i-lucide-shield-check',
        ['Answer permission', 'Answering permission', 'Answered permission'],
        option,
      )
    case 'answer_thread_question': {
      // `answers` is read only if `answer` is null or absent; an empty string in `answer` is kept.
      const answer = answerText(fields.answer ?? fields.answers)
      // Spreading the string counts an emoji made of two UTF-16 units once. A line break sends
      // even a short answer to the detail, because the sentence must stay on one line. An empty
      // answer counts as short and then drops out of the text.
      const isShort = [...answer].length <= MAX_INLINE_ANSWER && !/[\r\n]/.test(answer)
      const triple: Triple = ['Answer question', 'Answering question', 'Answered question']
      return sentence(
        'i-lucide-reply',
        triple,
        isShort ? answer : null,
        isShort ? null : { label: 'Answer', text: answer },
      )
    }
    case 'edit_thread_queue': {
      const other: Triple = ['Edit queue', 'Editing queue', 'Edited queue']
      // Only a removal looks up the message's text. If the queue's labels don't hold the id, the
      // sentence has no detail.
      const text = fields.action === 'remove' ? labels.queue.get(String(fields.itemId)) : undefined
      const triple = QUEUE_ACTIONS[String(fields.action)] ?? other
      return sentence('i-lucide-list-x', triple, null, text ? { label: 'Message', text } : null)
    }
    case 'update_thread_settings': {
      // The changes follow the verb after a space, not after " · " as other extras do, so they are
      // joined here: "Set" and "mode plan, speed Standard" make one phrase. A failure reads
      // "Couldn't set mode plan".
      const changes = settingChanges(fields, labels).join(', ')
      const without: Triple = ['Update settings', 'Updating settings', 'Updated settings']
      const { text, ...rest } = sentence(
        'i-lucide-sliders-horizontal',
        changes ? ['Set', 'Setting', 'Set'] : without,
      )
      return { ...rest, text: [text, changes].filter(Boolean).join(' ') }
    }
    case 'stop_thread': {
      const icon = 'i-lucide-square'
      // A finished call may have stopped no turn. The output then decides the text, and the note
      // about the goal from the arguments is left out.
      if (phase === 'done' && isRecord(output) && output.stopped === false)
        return { icon, text: output.goalPaused ? 'Paused goal' : 'Nothing to stop', detail: null }
      // The note appears only while the call runs or once it is done. An intent or a failure has
      // not kept anything active by its own action.
      const keepsGoal = fields.pauseGoal === false && (phase === 'running' || phase === 'done')
      return sentence(
        icon,
        ['Stop turn', 'Stopping turn', 'Stopped turn'],
        keepsGoal ? 'goal kept active' : null,
      )
    }
    case 'stop_thread_background_task':
      return sentence('i-lucide-square-terminal', [
        'Stop background task',
        'Stopping background task',
        'Stopped background task',
      ])
    case 'compact_thread':
      return sentence('i-lucide-fold-vertical', [
        'Compact context',
        'Compacting context',
        'Compacted context',
      ])
    case 'update_thread':
      return sentence(
        'i-lucide-pencil',
        combine(updateThreadLabels(fields)) ?? ['Update thread', 'Updating thread', 'Updated thread'],
      )
    default:
      return null
  }
}
