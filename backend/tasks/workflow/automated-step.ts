/*
 * Runs a person's automation in place of a built-in task step and turns its result into a
 * `StepEnd`. The automation gets a wrapped `AgentWork`: threads that it starts with `run` or
 * continues with `say` become parts of the step, and the reports of their agents are collected in
 * variables that the wrapper shares with the code below. When the automation has returned, the
 * remaining threads are awaited, and only then do the outcome and the collected reports decide how
 * the step ends. Reviews are kept as soon as their thread is done, whereas slices, plans and
 * verifications wait until the end.
 */
import type { AgentWork, WorkEnd } from '../../ai/work-threads.ts'
import type { WorkflowAutomations } from '../../automations/workflow-automations.ts'
import type { TaskRecords } from '../task-records.ts'
import { describeFixes, describeWishes } from './step-prompts.ts'
import type { StepReports } from './step-reports.ts'
import { type StepRun, StepStopped } from './step-run.ts'
import {
  findFixes,
  keepPlan,
  keepReview,
  keepVerification,
  placeOfPart,
  planSlices,
  type StepEnd,
} from './steps.ts'
import type { WorkflowHandler } from './task-workflows.ts'

/** Returns the variables that an automation gets about its task, including a description for agents. */
function seedOf(run: StepRun, records: TaskRecords): Record<string, unknown> {
  const { task, brief } = run
  const fixes = run.step === 'implementation' ? findFixes(run, records) : []
  const { wishes } = task.workflow
  const added = [fixes.length && describeFixes(fixes), wishes && describeWishes(wishes)].filter(Boolean)
  const whole = { title: fixes.length ? 'What the review asks for' : task.title, files: [] }
  // The list is never empty: with fixes to make, or without workstreams, one part stands for the
  // whole task. A plan with three workstreams and no fixes gives parts with the indexes 0 to 2.
  const parts = (!fixes.length && task.plan?.workstreams.length && task.plan.workstreams) || [whole]
  // The order of the spreads matters: `brief` and `parts` replace fields of the same name in the
  // task, and a part's own `scope` replaces the empty one.
  return {
    ...task,
    brief: [brief.about, ...added].filter(Boolean).join('\n\n'),
    parts: parts.map((part, index) => ({
      scope: '',
      ...part,
      index,
      place: placeOfPart(index, parts.length),
    })),
  }
}

/**
 * Runs one of the person's automations in place of a built-in step. Results that its agents hand in count like those of the
 * built-in step.
 */
export async function runAutomatedStep(
  run: StepRun,
  { automation, trigger }: WorkflowHandler,
  automations: WorkflowAutomations,
  records: TaskRecords,
  work: AgentWork,
): Promise<StepEnd> {
  const { runId, step, taskId } = run
  // Filled in the order in which threads finish, not in which they start. A thread whose work
  // throws adds nothing.
  const handedIn: StepReports[] = []
  /** The work of each thread that is a part of the step. */
  const ends = new Map<string, Promise<WorkEnd>>()
  // Once true, it stays true: a later approval doesn't cancel another reviewer's wish for changes.
  let asksForChanges = false
  let lastThread = ''

  /**
   * Makes an agent a part of the step, so that the step doesn't end before it. The automation itself may not wait for the agent.
   */
  function attend(threadId: string, begin: () => Promise<WorkEnd>): Promise<WorkEnd> {
    lastThread = threadId
    const end = run.attend(threadId, step, async desk => {
      const { reports } = desk
      // `begin` is called only in here, when `desk` already exists to take the reports.
      const result = await run.whenDone(threadId, reports, begin())
      handedIn.push(reports)
      // A plan from the thread's result only fills a gap, so it can't replace one that was handed
      // in with workstreams. The list holds the same `reports` object, so this late change is seen
      // there too.
      if (result.plan && !reports.plan && step === 'planning')
        reports.plan = { markdown: result.plan, workstreams: [] }
      if (reports.review && step === 'review') {
        asksForChanges ||= reports.review.verdict !== 'approve'
        keepReview(run, records, { threadId, focus: '', data: reports.review })
      }
      return result
    })
    // When `say` continues a thread that `run` has begun, the newer promise takes the place of the
    // older one.
    ends.set(threadId, end)
    // The automation may not be waiting for this promise, and Node would treat its failure as an
    // unhandled rejection. Callers that do wait still get the error, because `end` itself is
    // returned.
    end.catch(() => {})
    return end
  }
  const setProgress = (workstreamProgress: number) =>
    records.edit(run.projectId, edit =>
      edit.update(taskId, { workflow: { ...edit.get(taskId).workflow, workstreamProgress } }),
    )
  // Only methods that begin work, wait for it or tell of it differ from `work`; the others pass
  // their arguments straight on.
  const own: AgentWork = {
    run(given, prompt) {
      const { agent, cwd, pictureIds = [], workstream } = given
      const usual = run.settings.ai[step]
      // The model from the settings is only used for the agent from the settings, because others don't know it.
      const isUsual = !agent.agentId || agent.agentId === usual.agentId.value
      // The automation's own choice comes first. With another agent than the usual one and only
      // `effort` given, that effort is used, while model and speed become null.
      const choice = (key: 'model' | 'effort' | 'speed') => agent[key] ?? (isUsual ? usual[key].value : null)
      // Compared with undefined, because 0 is the index of the first workstream.
      if (workstream !== undefined) setProgress(workstream)
      const thread = run.describeThread(step, given.title, workstream)
      const details = {
        ...thread,
        pictureIds: [...new Set([...(thread.pictureIds ?? []), ...pictureIds])],
        threadId: given.threadId,
        cwd,
        readOnly: given.readOnly,
        permissionMode:
          given.permissionMode ?? (given.readOnly ? null : run.settings.implementationPermissionMode.value),
        agent: {
          agentId: agent.agentId ?? usual.agentId.value,
          model: choice('model'),
          effort: choice('effort'),
          speed: choice('speed'),
          extendedContext: agent.extendedContext,
        },
      }
      return attend(given.threadId, () => work.run(details, prompt))
    },
    whenAsked: threadId => work.whenAsked(threadId),
    say: (threadId, prompt, source, pictureIds) =>
      attend(threadId, () => work.say(threadId, prompt, source, pictureIds)),
    // Threads of this step are answered from the map; `work` is asked only about others.
    end: threadId => ends.get(threadId) ?? work.end(threadId),
    // `ends` waits already for the answers that agents need.
    whenAnswered: (threadId, end) =>
      ends.has(threadId) ? Promise.resolve(end) : work.whenAnswered(threadId, end),
    stop: threadId => work.stop(threadId),
    archive: threadId => work.archive(threadId),
    link: (threadId, link) => work.link(threadId, link),
    settleTask: id => work.settleTask(id),
    withdraw: threadId => work.withdraw(threadId),
    notify: (threadId, news) => work.notify(threadId, news),
    findWorkerIn: (...request) => work.findWorkerIn(...request),
    promptedBy: threadId => work.promptedBy(threadId),
    chainOf: threadId => work.chainOf(threadId),
    isLed: threadId => work.isLed(threadId),
    isShown: threadId => work.isShown(threadId),
    folderOf: threadId => work.folderOf(threadId),
    changedFiles: threadId => work.changedFiles(threadId),
    findSharedFiles: (...request) => work.findSharedFiles(...request),
    ask: question => work.ask(question),
    offerTools: (prefix, tools) => work.offerTools(prefix, tools),
    onWaiting: listener => work.onWaiting(listener),
    onTakenUp() {},
  }

  // Set before the automation starts, so that a stop reaches it at any time while it runs.
  // `cancel` finds it because `runId` is also its `executionId`.
  run.onStop = () => automations.cancel(runId)
  const result = await automations.run({
    automation,
    trigger,
    executionId: runId,
    taskId,
    chain: run.task.chain,
    task: seedOf(run, records),
    folder: run.place!.cwd,
    work: own,
    setProgress,
  })
  // The person has cancelled the run in the list of the automation's runs, so the step ends as well.
  if (!result) run.stop()
  // Waits for agents that the automation itself didn't wait for. A failed thread doesn't make the
  // step fail here; that is left to the automation's outcome.
  await Promise.allSettled(ends.values())
  // `isStopped` is read after the wait, since the step can also be stopped while the last threads
  // finish.
  if (!result || run.isStopped) throw new StepStopped()

  const { message, outcome } = result
  if (outcome === 'failed') throw new Error(message || `“${automation.name}” says that the step failed.`)
  if (step === 'review') {
    // The automation can ask for changes although no agent's review did. A review under the
    // automation's name then holds the reason, so that it isn't lost.
    if (outcome === 'changesRequested' && !asksForChanges) {
      const findings = [{ body: message || `“${automation.name}” asks for changes.` }]
      keepReview(run, records, {
        threadId: lastThread,
        focus: automation.name,
        data: { verdict: 'changesRequested', findings },
      })
      asksForChanges = true
    }
    // If one of two reviewers asks for changes, `approved` is false, even when the automation's
    // outcome doesn't ask for any.
    return { kind: 'reviewed', approved: !asksForChanges, message }
  }
  if (outcome === 'changesRequested') throw new Error(message || 'Only a review can ask for changes.')
  // Each kind is searched for separately from the end, so the plan and the slices may come from
  // different threads, and the thread that finished last wins.
  const last = <K extends keyof StepReports>(kind: K) => handedIn.findLast(reports => reports[kind])?.[kind]
  const [slices, plan, verification] = [last('slices'), last('plan'), last('verification')]
  // Slices take precedence: if agents handed in both, the plan isn't kept.
  if (step === 'planning' && slices) return await planSlices(run, records, slices)
  if (step === 'planning' && plan) keepPlan(run, records, plan)
  if (step === 'implementation' && verification) keepVerification(run, records, verification)
  return { kind: 'done', message }
}
