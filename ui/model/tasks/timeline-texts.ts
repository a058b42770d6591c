/*
 * Turns the events of a task's timeline into short phrases such as “set the parent to #4”, which
 * leave out who acted. One switch over the event's kind picks the phrase, and kinds with several
 * variants go to helpers that take only their own event type. Names of statuses and sizes come
 * from lists that the caller supplies, so the text follows those lists and not the time of the
 * event.
 */
import { plainFailure } from '@shared/errors.ts'
import type { TaskStatus, TaskTimelineAuthor, TaskTimelineEvent } from '@shared/contract/task-records.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { envShortLabel } from '@shared/project-envs.ts'
import { type TaskSize, taskSizeLabel } from '@shared/task-sizes.ts'
import { describeResultPlainly } from './completion-texts.ts'
import { describeShelved } from './shelved-parts.ts'

export const timelineAuthors: Readonly<Record<TaskTimelineAuthor, { label: string; icon: string }>> = {
  user: { label: 'You', icon: 'i-lucide-user' },
  ai: { label: 'AI', icon: 'i-lucide-bot' },
  system: { label: 'System', icon: 'i-lucide-cog' },
}

type Numbered = readonly { number: number }[]
const taskNumberList = (tasks: Numbered) => tasks.map(({ number }) => `#${number}`).join(', ')
/**
 * Adds a plain “s” for more than one task, as in “blockers #4, #7”, so it suits only nouns with a
 * regular plural.
 */
const nounWithTaskNumbers = (noun: string, tasks: Numbered) =>
  `${noun}${tasks.length > 1 ? 's' : ''} ${taskNumberList(tasks)}`

type EventOf<K extends TaskTimelineEvent['kind']> = Extract<TaskTimelineEvent, { kind: K }>

function describeRelationChange({ relation, added, removed }: EventOf<'relationChanged'>): string {
  // The parent is handled apart from the other relations, because one added and one removed parent
  // read as a single change and not as two.
  if (relation === 'parent') {
    if (!added.length) return `removed the parent ${taskNumberList(removed)}`
    return removed.length
      ? `changed the parent from ${taskNumberList(removed)} to ${taskNumberList(added)}`
      : `set the parent to ${taskNumberList(added)}`
  }
  // Each pair holds the text for added tasks first and for removed tasks second. The filter below
  // relies on that order. Both texts are built even if their list is empty.
  const texts = {
    blockedBy: [
      `marked this as blocked by ${taskNumberList(added)}`,
      `removed ${nounWithTaskNumbers('blocker', removed)}`,
    ],
    blocks: [
      `marked this as blocking ${taskNumberList(added)}`,
      `stopped this blocking ${taskNumberList(removed)}`,
    ],
    child: [
      `added ${nounWithTaskNumbers('sub-task', added)}`,
      `removed ${nounWithTaskNumbers('sub-task', removed)}`,
    ],
  }[relation]
  // Keeps a text only if its own list has tasks. For `blocks` with #4 added and #7 removed, this
  // gives “marked this as blocking #4 and stopped this blocking #7”.
  return texts.filter((_, index) => (index ? removed : added).length).join(' and ')
}
function describeEnvChange({ envId, from, created, reason }: EventOf<'envAssigned'>): string {
  // No environment ID means a removal, and only this branch uses `reason`.
  if (!envId) {
    const what = from ? `removed the environment ${envShortLabel(from)}` : 'removed the environment'
    return reason ? `${what}: the worktree was ${reason}` : what
  }
  const name = envShortLabel(envId)
  if (created) return `created the environment ${name}`
  return from
    ? `changed the environment from ${envShortLabel(from)} to ${name}`
    : `set the environment to ${name}`
}
function describeSlicePlan(event: EventOf<'slicePlanResolved'>): string {
  if (event.state !== 'accepted') return 'requested changes to the slice plan'
  // Counts that are zero or absent are left out: 3 created, 0 updated and 1 deleted give “(3
  // created, 1 deleted)”. If none remain, the parentheses go too.
  const counts = (['created', 'updated', 'deleted'] as const)
    .filter(key => event[key])
    .map(key => `${event[key]} ${key}`)
  const shelved = describeShelved(event.shelved)
  return `accepted the slice plan${counts.length ? ` (${counts.join(', ')})` : ''}${shelved && `. ${shelved}`}`
}
function describeStepEnd({ outcome, step, message }: EventOf<'stepFinished'>): string {
  // Requested changes always read as the end of a review, whatever `step` holds. The other
  // outcomes name their step, and any outcome except `failed` counts as finished.
  const text =
    outcome === 'changesRequested'
      ? 'finished the review with changes requested'
      : `${outcome === 'failed' ? 'failed' : 'finished'} the ${step} step`
  return message ? `${text}: ${message}` : text
}

export function describeTimelineEvent(
  event: TaskTimelineEvent,
  statuses: readonly TaskStatus[],
  sizes: readonly TaskSize[],
): string {
  // Falls back to the raw ID, so an event that names a status missing from the list still gets a
  // readable sentence.
  const labelOf = (id: string) => statuses.find(status => status.id === id)?.label ?? id
  switch (event.kind) {
    case 'statusChanged':
      return `moved this from ${labelOf(event.from)} to ${labelOf(event.to)}`
    case 'sizeChanged':
      return event.to ? `set the size to ${taskSizeLabel(event.to, sizes)}` : 'cleared the size'
    case 'titleChanged':
      return `changed the title from “${event.from}” to “${event.to}”`
    case 'bodyChanged':
      return 'changed the text'
    case 'relationChanged':
      return describeRelationChange(event)
    case 'envAssigned':
      return describeEnvChange(event)
    case 'planWritten':
      return event.workstreams
        ? `wrote the plan with ${pluralizeCount(event.workstreams, 'workstream')}`
        : 'wrote the plan'
    case 'threadLinked':
      // The article depends on the step's name: “an implementation thread”, but “a” before the
      // others.
      return event.step
        ? `started ${event.step === 'implementation' ? 'an' : 'a'} ${event.step} thread`
        : 'started a thread'
    case 'reviewVerdict': {
      const verdict =
        event.verdict === 'approve'
          ? 'approved the changes'
          : `requested changes (${pluralizeCount(event.findings, 'finding')})`
      return event.focus ? `${verdict}, reviewing ${event.focus}` : verdict
    }
    case 'verificationRecorded':
      return event.passed ? 'recorded a passing verification' : 'recorded a failing verification'
    case 'stepStarted':
      return `${event.resume ? 'resumed' : 'started'} the ${event.step} step`
    case 'stepFinished':
      return describeStepEnd(event)
    case 'stepStopped':
      return `stopped the ${event.step} step`
    case 'stepInterrupted':
      return `interrupted the ${event.step} step when the app quit`
    case 'reviewLimitReached':
      return `sent this to human review after ${pluralizeCount(event.rounds, 'AI fix round')}`
    case 'workflowError':
      // The step is optional here, so an error outside a step reads “failed: …”. The message goes
      // through `plainFailure`, unlike the one of a finished step, which is appended as it is.
      return `failed${event.step ? ` the ${event.step} step` : ''}: ${plainFailure(event.message)}`
    case 'slicePlanProposed':
      return `proposed a slice plan with ${pluralizeCount(event.slices, 'slice')}`
    case 'slicePlanResolved':
      return describeSlicePlan(event)
    case 'managedReleased':
      return 'took this slice over: re-planning leaves it as it is'
    case 'pullRequestLinked': {
      const { repoFullName, number } = event
      return `${event.unlinked ? 'unlinked' : 'linked'} pull request ${repoFullName}#${number}`
    }
    case 'reviewApproved':
      return 'approved the review'
    case 'approvalWithdrawn':
      return 'withdrew the approval'
    case 'postCompletionFinished':
      return describeResultPlainly(event)
    case 'changesCommitted': {
      const files = pluralizeCount(event.files, 'file')
      return `committed ${files} as ${event.sha.slice(0, 7)}${event.branch ? ` on ${event.branch}` : ''}`
    }
    case 'unknown':
      return 'updated this task'
    // Gives empty text for a kind without a case above, whereas an event of kind `unknown` gets a
    // general phrase.
    default:
      return ''
  }
}
