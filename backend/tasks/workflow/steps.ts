/*
 * Carries out the planning, implementation and review of a task. `STEPS` maps each step to a
 * function that asks agents through the `StepRun`, stores their results through `records` and
 * returns how the step ended; failures are thrown. The shape from the size's settings decides
 * whether one agent does the work or several share it. The steps pass nothing to each other
 * directly: a later one finds the plan, the progress, the threads and the reviews in the task's
 * stored records.
 */
import { randomUUID } from 'node:crypto'
import type {
  ProposedSlice,
  ReviewFinding,
  TaskPlan,
  TaskReviewRecord,
  TaskSliceProposal,
  TaskWorkflowStep,
} from '@shared/contract/task-records.ts'
import { planText, workstreamText } from '@shared/tasks/plan-text.ts'
import type { TaskRecords } from '../task-records.ts'
import {
  fixPrompt,
  implementPrompt,
  planPrompt,
  reviewPrompt,
  slicePrompt,
  splitPrompt,
  verifyPrompt,
  workstreamPrompt,
} from './step-prompts.ts'
import { parseReview, parseSlices, parseVerification, type Verification } from './step-reports.ts'
import { forEachOf, type StepRun } from './step-run.ts'

export type StepEnd = { message?: string } & (
  | { kind: 'done' }
  | { kind: 'proposed'; proposalId: string }
  | { kind: 'reviewed'; approved: boolean }
)

/** Returns the thread of a small task, in which a single agent does all steps. */
const ownThread = ({ size, task }: StepRun): string | null => {
  if (size.shape !== 'singleThread') return null
  const { planning, implementation, review } = task.workflow.threads
  // Takes the newest thread of the latest step that has one. With planning ["a"], implementation
  // ["b"] and no review, that is "b". Null before the first step, so that `ask` begins a new
  // thread.
  return [...planning, ...implementation, ...review].at(-1) ?? null
}

async function plan(run: StepRun, records: TaskRecords): Promise<StepEnd> {
  const { size, brief } = run
  if (size.shape === 'slices') return await proposeSlices(run, records)
  const range =
    size.shape === 'workstreams' ? ([size.minWorkstreams.value, size.maxWorkstreams.value] as const) : null
  const question = { prompt: planPrompt(brief, range), readOnly: true, threadId: ownThread(run) }
  const { report } = await run.askForPlan(question)
  keepPlan(run, records, report)
  return { kind: 'done' }
}
export function keepPlan({ projectId, taskId }: StepRun, records: TaskRecords, plan: TaskPlan): void {
  records.edit(projectId, edit => {
    const { plan: former, workflow } = edit.get(taskId)
    const before = planText(former).trim()
    // The progress counts the former plan's workstreams.
    edit.update(taskId, { plan, workflow: { ...workflow, workstreamProgress: null } })
    // The former text counts as kept if the new plan contains it whole. When "A" becomes "A and
    // B", nothing is noted. When it becomes "C", the event keeps "A", which would otherwise be
    // overwritten.
    const isLost = !!before && !planText(plan).includes(before)
    const workstreams = plan.workstreams.length
    edit.event(taskId, 'ai', { kind: 'planWritten', workstreams, ...(isLost && { before }) })
  })
}

/** Lets an agent split a task into slices (parts). Others then plan each of them. */
async function proposeSlices(run: StepRun, records: TaskRecords): Promise<StepEnd> {
  const { size, task, brief } = run
  const range = [size.minSlices.value, size.maxSlices.value] as const
  const sizes = size.childSizes.value
  const prompt = splitPrompt(brief, range, sizes, task.workflow.wishes ?? null)
  const { report } = await run.askFor({ prompt, readOnly: true }, 'slices', 'propose_task_slices', record =>
    parseSlices(record, sizes),
  )
  return await planSlices(run, records, report)
}
/** Lets agents plan each slice of a task. The whole plan then waits for the person. */
export async function planSlices(
  run: StepRun,
  records: TaskRecords,
  report: ProposedSlice[],
): Promise<StepEnd> {
  const { settings, brief } = run
  let proposal: TaskSliceProposal = { id: randomUUID(), state: 'drafting', slices: report }
  // Replaces the local copy and the stored proposal together. `change` starts from that copy and
  // doesn't wait in between, so agents that work side by side don't undo each other's changes.
  const put = (next: TaskSliceProposal) => {
    proposal = next
    records.edit(run.projectId, edit => edit.putProposal(run.taskId, next))
  }
  // Proposals that are still open are closed in the same edit that adds the new one. Those in
  // other states stay as they are.
  records.edit(run.projectId, edit => {
    for (const old of records.store.listParts('proposal', run.taskId))
      if (old.state === 'drafting' || old.state === 'pending')
        edit.putProposal(run.taskId, { ...old, state: 'superseded' })
    edit.putProposal(run.taskId, proposal)
    edit.event(run.taskId, 'ai', {
      kind: 'slicePlanProposed',
      slices: report.length,
      proposalId: proposal.id,
    })
  })
  const change = (key: string, patch: Partial<ProposedSlice>) =>
    put({
      ...proposal,
      slices: proposal.slices.map(slice => (slice.key === key ? { ...slice, ...patch } : slice)),
    })
  // Slices are planned side by side, whatever they depend on. If one agent fails, `forEachOf`
  // rejects while others may still be at work, and the proposal remains a draft.
  await forEachOf(report, settings.maxAgentsPerStep.value, async slice => {
    change(slice.key, { status: 'planning' })
    const question = { prompt: slicePrompt(brief, slice, report), readOnly: true, label: slice.title }
    const { report: written, threadId } = await run.askForPlan(question).catch((error: unknown) => {
      change(slice.key, { status: 'failed' })
      throw error
    })
    change(slice.key, { plan: written.markdown, threadId, status: 'written' })
  })
  // Reached only when each slice has its plan.
  put({ ...proposal, state: 'pending' })
  return { kind: 'proposed', proposalId: proposal.id }
}

/** Returns the changes that the last review or the person has asked for. */
export function findFixes({ task }: StepRun, records: TaskRecords): ReviewFinding[] {
  // Even an empty list counts here and means that there is nothing to fix. The findings of the
  // reviews are used only if no list is stored.
  if (task.workflow.fixes) return task.workflow.fixes
  if (!task.workflow.fixRounds) return []
  const reviews = records.store.listParts('review', task.id)
  // Reviewers of the same step share a run id. If the stored reviews belong to runs 1, 2 and 2,
  // the findings of the last two are returned, including those that came with an approval.
  const round = reviews.at(-1)?.runId
  return reviews.filter(({ runId }) => runId === round).flatMap(({ data }) => data.findings)
}

async function implement(run: StepRun, records: TaskRecords): Promise<StepEnd> {
  const { size, task, brief } = run
  const fixes = findFixes(run, records)
  if (fixes.length) {
    // Corrections are made in the thread that did the work, because its agent knows it best.
    const threadId = task.workflow.threads.implementation.at(-1) ?? null
    await run.ask({ prompt: fixPrompt(brief, fixes), readOnly: false, threadId, label: 'Fix' })
    return { kind: 'done' }
  }
  // A plan without workstreams is carried out by one agent even in the shape for several.
  if (size.shape !== 'workstreams' || !task.plan?.workstreams.length) {
    await run.ask({ prompt: implementPrompt(brief), readOnly: false, threadId: ownThread(run) })
    return { kind: 'done' }
  }
  /** Returns the first unfinished workstream of the current plan, which the person may have edited since the last one. */
  function findNext() {
    // Reads the task anew, because `task` above is from the beginning of the step. The getter also
    // throws if the step was stopped, which ends the loop below.
    const { plan, workflow } = run.task
    const workstreams = plan?.workstreams ?? []
    const index = workflow.workstreamProgress ?? 0
    return { index, workstream: workstreams[index], place: placeOfPart(index, workstreams.length) }
  }
  const setProgress = (workstreamProgress: number) =>
    records.edit(run.projectId, edit =>
      edit.update(run.taskId, { workflow: { ...edit.get(run.taskId).workflow, workstreamProgress } }),
    )
  // With all workstreams done, the loop below has nothing to do. If the person has sent the
  // finished task back, one agent therefore gets the whole task, with the discussion in its brief,
  // before the checks run again.
  if (!findNext().workstream && wasFinished(run, records))
    await run.ask({ prompt: implementPrompt(brief), readOnly: false, label: 'Changes' })
  for (let next = findNext(); next.workstream; next = findNext()) {
    const { index, place, workstream } = next
    // Turns a progress of null into 0 when the first part begins. Later it repeats the stored
    // number.
    setProgress(index)
    const prompt = workstreamPrompt(run.brief, workstream, place)
    await run.ask({ prompt, readOnly: false, label: workstream.title, workstream: index })
    // Progress moves on only if the part still reads as it did when the agent began. With parts A,
    // B and C, finishing B stores 2. If B was edited meanwhile, the progress stays at 1, and the
    // next round does the edited part.
    const now = findNext()
    if (now.workstream && workstreamText(now.workstream) === workstreamText(workstream))
      setProgress(now.index + 1)
  }
  const question = { prompt: verifyPrompt(run.brief), readOnly: false, label: 'Verify' }
  const { report } = await run.askFor(question, 'verification', 'report_task_verification', parseVerification)
  keepVerification(run, records, report)
  return { kind: 'done' }
}
/**
 * Tells if agents had carried out the whole task, and the person has sent it back since, usually with a comment. If they were only
 * interrupted, what is left of their work goes on.
 */
function wasFinished({ taskId }: StepRun, records: TaskRecords): boolean {
  const ends = ['stepFinished', 'stepStopped', 'stepInterrupted', 'workflowError']
  const events = records.store.listParts('entry', taskId).map(({ event }) => event)
  // Only the latest end of an implementation counts. One that finished and was later begun again
  // and interrupted gives false.
  const last = events.findLast(
    event => event && ends.includes(event.kind) && 'step' in event && event.step === 'implementation',
  )
  return last?.kind === 'stepFinished'
}
/** Stores the result of the checks. Throws if they have failed. */
export function keepVerification(
  { projectId, taskId }: StepRun,
  records: TaskRecords,
  { passed, notes }: Verification,
): void {
  // Recorded before the error is thrown, so that a failed check appears in the task's history too.
  records.edit(projectId, edit => edit.event(taskId, 'ai', { kind: 'verificationRecorded', passed }))
  if (!passed) throw new Error(`The finished work doesn't pass its checks. ${notes}`.trim())
}
/**
 * Counts from 1 for readers: index 0 of 3 gives "part 1 of 3".
 */
export const placeOfPart = (index: number, total: number): string => `part ${index + 1} of ${total}`

async function review(run: StepRun, records: TaskRecords): Promise<StepEnd> {
  const { size, settings, brief } = run
  const sharesWork = size.shape === 'workstreams' || size.shape === 'slices'
  // Where the work isn't shared, the list has one entry, so a single reviewer runs. That matters
  // for `singleThread`, where the reviewer continues in the task's own thread and a second one
  // would get the same thread.
  const focuses = sharesWork ? size.reviewFocuses.value : ['']
  const threadOf = ownThread(run)
  let approved = true
  await forEachOf(focuses, settings.maxAgentsPerStep.value, async focus => {
    const question = {
      prompt: reviewPrompt(brief, focus),
      readOnly: true,
      threadId: threadOf,
      label: 'Review',
    }
    const { report, threadId } = await run.askFor(question, 'review', 'report_task_review', parseReview)
    // Once false, this stays false. One refusal is enough, in whatever order the reviewers end.
    approved &&= report.verdict === 'approve'
    keepReview(run, records, { threadId, focus, data: report })
  })
  return { kind: 'reviewed', approved }
}
/**
 * The run id is stored with each review, because `findFixes` uses it to gather the findings of one
 * round.
 */
export function keepReview(
  { projectId, taskId, runId }: StepRun,
  records: TaskRecords,
  { threadId, focus, data }: Pick<TaskReviewRecord, 'threadId' | 'focus' | 'data'>,
): void {
  const { verdict, findings } = data
  records.edit(projectId, edit => {
    edit.putReview(taskId, { id: randomUUID(), runId, threadId, focus, createdAt: Date.now(), data })
    edit.event(taskId, 'ai', { kind: 'reviewVerdict', verdict, findings: findings.length, focus })
  })
}

export const STEPS: Record<TaskWorkflowStep, (run: StepRun, records: TaskRecords) => Promise<StepEnd>> = {
  planning: plan,
  implementation: implement,
  review,
}
