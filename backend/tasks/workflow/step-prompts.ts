/*
 * Builds the texts that agents get for the steps of a task. `briefOf` condenses a task and its
 * comments into a brief, and the prompts other than the recap place that text between their
 * opening line and their instructions. `join` puts the parts together and leaves out empty ones,
 * so optional sections need no branches of their own. Where a result must be handed in, the last
 * sentence names a tool, and that name has to match the one in step-tools.ts.
 */
import type {
  ProposedSlice,
  ReviewFinding,
  Task,
  TaskTimelineEntry,
  TaskPlanWorkstream,
} from '@shared/contract/task-records.ts'
import { planText } from '@shared/tasks/plan-text.ts'

/**
 * A snapshot that doesn't follow later edits of the task. Whoever needs the present plan or
 * discussion has to build a new one, as `StepRun.brief` does at each access.
 */
export interface TaskBrief {
  number: number | string
  title: string
  /** Texts about the task for agents: its description, the discussion and the plan. */
  about: string
  /** Ids of the images that belong to these texts. */
  pictureIds: string[]
}
/**
 * Drops empty strings as well as null, undefined and false, so callers can write `condition &&
 * text`. For example, `join('a', '', false, 'b')` gives "a", a blank line and "b".
 */
const join = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join('\n\n')
const nameOf = ({ number, title }: TaskBrief) => `task #${number}: ${title}`

export function briefOf(task: Task, comments: readonly TaskTimelineEntry[]): TaskBrief {
  // This selection counts for the text and for the pictures alike: a recap, or a comment without
  // text, adds neither.
  const said = comments.filter(({ body, recap }) => body?.trim() && !recap)
  const lines = said.map(({ author, body }) => `${author === 'user' ? 'The person' : 'An agent'}: ${body}`)
  // Stays empty if the task has no description, discussion or plan. Then `about` is empty too,
  // without the separating line, and `join` leaves it out of the prompts.
  const known = join(
    task.body.trim() && `## Description\n\n${task.body.trim()}`,
    lines.length > 0 && `## Discussion\n\n${lines.join('\n\n')}`,
    task.plan && `## Plan\n\n${planText(task.plan).trim()}`,
  )
  // People read the prompt in the thread, so a line separates the task's description from the instructions.
  const about = known && `${known}\n\n---`
  // The task's own pictures come first. An id that occurs again in a comment is kept once, at its
  // first place.
  const pictureIds = [...(task.attachments ?? []), ...said.flatMap(({ attachments }) => attachments ?? [])]
  return { number: task.number, title: task.title, about, pictureIds: [...new Set(pictureIds)] }
}

/**
 * `workstreams` holds the least and the greatest number of parts, or null for an undivided plan.
 * With [2, 4] the agent is asked for 2 to 4 workstreams. That is only a request, as `parsePlan`
 * doesn't count them.
 */
export const planPrompt = (brief: TaskBrief, workstreams: readonly [number, number] | null): string =>
  join(
    `Plan ${nameOf(brief)}`,
    brief.about,
    'Read what you need, change nothing. The plan says what will be changed where, how it will be checked, and what you decided where the task leaves it open. Whoever carries it out knows only the plan and the task.',
    workstreams &&
      `Split the work into ${workstreams[0]} to ${workstreams[1]} workstreams that are done one after the other, each by an agent of its own.`,
    'Hand the plan in with the tool write_task_plan.',
  )
/**
 * Presumes that the agent can find out what its last proposal was, because the text doesn't repeat
 * it. `describeSliceWishes` does.
 */
export const describeWishes = (wishes: string): string =>
  `The person wants your last proposal changed:\n\n${wishes}`
/**
 * Describes what the person wants changed in a refused plan. Contains the plan itself, because the agent may not know it, and
 * because the person has corrected it.
 */
export const describeSliceWishes = (
  wishes: string,
  slices: readonly ProposedSlice[],
  corrected: readonly ProposedSlice[],
): string =>
  join(
    wishes.trim(),
    `The proposal is now:\n${slices.map(({ title, size }, i) => `${i + 1}. ${title} (${size})`).join('\n')}`,
    corrected.length > 0 &&
      `The person has corrected ${corrected.map(({ title }) => `“${title}”`).join(', ')}: keep that.`,
    ...corrected.map(({ title, plan }) => plan.trim() && `Plan of “${title}”:\n\n${plan.trim()}`),
  )
/**
 * `sizes` must be the list that `parseSlices` gets later, because a size outside that list is
 * replaced there by its first entry. Without wishes, their paragraph is left out.
 */
export const splitPrompt = (
  brief: TaskBrief,
  range: readonly [number, number],
  sizes: readonly string[],
  wishes: string | null,
): string =>
  join(
    `Split ${nameOf(brief)}`,
    brief.about,
    `It is too large for one piece of work. Read what you need, change nothing, and propose ${range[0]} to ${range[1]} sub-tasks, each useful and testable by itself, in the order in which they are done. A sub-task's size is one of: ${sizes.join(', ')}.`,
    wishes && describeWishes(wishes),
    'Hand them in with the tool propose_task_slices.',
  )
/**
 * Lists the titles of all slices so that the agent sees where its own part ends, but gives details
 * only of its own.
 */
export const slicePrompt = (brief: TaskBrief, slice: ProposedSlice, all: readonly ProposedSlice[]): string =>
  join(
    `Plan a part of ${nameOf(brief)}`,
    brief.about,
    `The task is split into these parts:\n${all.map(({ title }, i) => `${i + 1}. ${title}`).join('\n')}`,
    `Plan only “${slice.title}”.${slice.body ? ` ${slice.body}` : ''} Read what you need, change nothing.`,
    'Hand the plan in with the tool write_task_plan.',
  )

export const implementPrompt = (brief: TaskBrief): string =>
  join(
    `Implement ${nameOf(brief)}`,
    brief.about,
    'Do all of it, and check that it works. Nobody can answer questions now: where something is open, decide and say so. End with a short account of what you did.',
  )
/**
 * `place` is a text such as "part 2 of 3". The claim that earlier parts are done holds because
 * `implement` runs the workstreams one after the other and not side by side.
 */
export const workstreamPrompt = (
  brief: TaskBrief,
  { title, scope, files }: TaskPlanWorkstream,
  place: string,
): string =>
  join(
    `Implement ${place} of ${nameOf(brief)}`,
    brief.about,
    `Your part is “${title}”.${scope ? ` ${scope}` : ''} The parts before it are done, those after it are not yours.`,
    files.length > 0 && `It is mostly about ${files.join(', ')}.`,
    'End with a short account of what you did.',
  )
/**
 * Asks for repairs too, so the agent needs write access, unlike a reviewer. The verdict is about
 * the state after these repairs.
 */
export const verifyPrompt = (brief: TaskBrief): string =>
  join(
    `Verify ${nameOf(brief)}`,
    brief.about,
    'Several agents have each done a part. Check that the whole does what the task asks: run its tests and checks, and mend what doesn’t fit together.',
    'Say with the tool report_task_verification whether it passes now.',
  )

function describeFinding({ severity, file, line, body, ...more }: ReviewFinding): string {
  const place = file && `${file}${line ? `:${line}` : ''}`
  const head = [severity && `[${severity}]`, place].filter(Boolean).join(' ')
  // These two fields aren't set by `parseReview`, so findings straight from a reviewer have
  // neither of the extra lines.
  const { choice, note } = more as { choice?: string; note?: string }
  return [
    `- ${head ? `${head} ` : ''}${body}`,
    choice && `  Mend it so: ${choice}`,
    note && `  The person adds: ${note}`,
  ]
    .filter(Boolean)
    .join('\n')
}
/**
 * Expects at least one finding, since otherwise only the heading would be left. `implement` checks
 * that first.
 */
export const describeFixes = (findings: readonly ReviewFinding[]): string =>
  `A review of the work asks for these changes:\n\n${findings.map(describeFinding).join('\n')}`
/**
 * Repeats the brief because `StepRun.ask` begins a new thread if there is no former one or if that
 * one works in another folder.
 */
export const fixPrompt = (brief: TaskBrief, findings: readonly ReviewFinding[]): string =>
  join(
    `Fix ${nameOf(brief)}`,
    brief.about,
    describeFixes(findings),
    'Look at each, mend what is right and say why where you leave something. End with a short account.',
  )

export const reviewPrompt = (brief: TaskBrief, focus: string): string =>
  join(
    `Review ${nameOf(brief)}`,
    brief.about,
    `The work is done in this folder. Compare it with the commit it began from, committed and uncommitted changes both, and change nothing.${focus ? ` Look at ${focus}; others look at the rest.` : ''} Ask for a change only where something is wrong or missing, not for taste.`,
    'Hand in your verdict with the tool report_task_review.',
  )
export const discussPrompt = (brief: TaskBrief, comment: string): string =>
  join(
    `Discuss ${nameOf(brief)}`,
    brief.about,
    `The person wrote: ${comment}`,
    'Answer them in a few sentences. Read what you need, change nothing: the work itself is done elsewhere.',
  )
/**
 * Leaves out `brief.about`, so it relies on an agent that knows the work already.
 */
export const recapPrompt = (brief: TaskBrief): string =>
  join(
    `Recap ${nameOf(brief)}`,
    'The person looks at the work now. Tell them in a few short lines what was done, what they should try, and what is open. No headings.',
  )
/** Text for an agent that has ended without handing in a result. It may not know the tool, or may not be allowed to use it. */
export const remind = (tool: string, schema: object): string =>
  `Remember to hand in the result with the tool ${tool}. If you can't use it, answer only with JSON that fits this schema:\n${JSON.stringify(schema)}`
