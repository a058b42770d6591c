/*
 * Joins the parts that store, move, delete, complete and automate tasks into one service and maps
 * the task commands to them. The parts share one TaskRecords, so a change made by one is seen by
 * the others and reaches the listener that settles threads and sends notifications. Commands start
 * the service on first use, apart from those for comment drafts. Workflow commands need
 * useAutomations to have been called before.
 */
import type { Task, TaskTimelineEntry } from '@shared/contract/task-records.ts'
import {
  isDoneStatus,
  isTaskAtWork,
  isTaskUnderWay,
  requireStillIn,
  statusOfRole,
} from '@shared/tasks/workflow-rules.ts'
import { planText } from '@shared/tasks/plan-text.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { WorkflowAutomations } from '../automations/workflow-automations.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import { createCommitMessageDrafts } from '../git/commit-message-drafts.ts'
import type { Backend, Handlers, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { editPlan } from './edit-plan.ts'
import { noteReworded } from './reword-task.ts'
import { createCommentDrafts } from './comment-drafts.ts'
import { createTask, requireTitle } from './new-task.ts'
import { listResting, moveTask, putInStatus } from './move-task.ts'
import { requireSeen, TaskComments } from './task-comments.ts'
import { TaskDeletion } from './task-deletion.ts'
import { resolveTaskNotification } from './task-notification.ts'
import { followPulls, type PullListener } from './follow-pulls.ts'
import { taskPullHandlers } from './task-pulls.ts'
import { TaskRecords } from './task-records.ts'
import { keepPlaces, rejoinParts, setBlockers, setParent, setRelations } from './task-relations.ts'
import { createTaskSettings, resolveTaskSettings } from './task-settings.ts'
import { normalizeTaskSuggestion, prepareTaskSuggestion } from './task-suggestion.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'
import { patchOverrides } from './patch-overrides.ts'
import { replyToComment } from './workflow/comment-replies.ts'
import { findTaskStarts } from './workflow/find-task-starts.ts'
import { ReleasedTasks } from './workflow/released-tasks.ts'
import { releaseSlice, SlicePlans } from './workflow/slice-plans.ts'
import type { TaskForge } from './workflow/open-task-pull.ts'
import { TaskCompletion } from './workflow/task-completion.ts'
import { TaskPlaces, WORKTREE } from './workflow/task-places.ts'
import { TaskWorkflows } from './workflow/task-workflows.ts'
import { TaskEngine } from './workflow/task-workflow.ts'

/**
 * The limit itself is allowed: 60 findings pass, 61 are refused.
 */
const MAX_FIXES = 60

interface TasksService extends Service {
  /**
   * Hands over the forge that completions use.
   */
  useForge: (forge: TaskForge) => void
  pulls: PullListener
  /**
   * Until this is called, the commands for workflow automations throw.
   */
  useAutomations: (automations: WorkflowAutomations) => void
  /** Returns a line for commit messages that names the task of this worktree. Null if there is none. */
  commitTrailerIn: (cwd: string) => string | null
  /** Returns a new folder for a task whose worktree is gone. Null if the task was deleted. */
  goOn: TaskPlaces['goOn']
  findWork: TaskEngine['findWork']
  /** Continues tasks that were stopped because a budget was spent. */
  continuePaid: () => void
  /**
   * Passes on that a worktree is being left, and why.
   */
  leaveWorktree: (path: string, reason: string) => void
  /** Called after the stored paths of moved folders were replaced. */
  followMoves: () => void
  /**
   * Marks the task of this worktree as merged. Does nothing if no task has it.
   */
  noteMerged: (path: string) => void
  /** Adds a comment that is marked as written by an agent. */
  comment: (taskId: string, body: string) => TaskTimelineEntry
}

/**
 * Without the last two arguments, no folder counts as used by a terminal, and ending idle agents
 * does nothing.
 */
export function createTasksService(
  backend: Backend,
  work: AgentWork,
  isTerminalUsedIn: (folder: string) => boolean = () => false,
  endIdleAgentsIn: (folder: string) => Promise<void> = async () => {},
): TasksService {
  const records = new TaskRecords(backend)
  const deletion = new TaskDeletion(records)
  const comments = new TaskComments(records)
  const commentDrafts = createCommentDrafts(backend)
  const findWorkerIn = (folder: string) => work.findWorkerIn(folder)
  const places = new TaskPlaces(backend, records, findWorkerIn, isTerminalUsedIn, endIdleAgentsIn)
  // A function and not a value, so that each use reads the settings as they are stored at that
  // moment.
  const settings = () => readSettings(backend.database.documents)
  const settingsOf = createTaskSettings(settings)
  const engine = new TaskEngine(records, work, places, settingsOf)
  const released = new ReleasedTasks(records, work, places, engine)
  const slicePlans = new SlicePlans(records)
  // A proposal that the engine reports here is accepted as it stands, without edits. Nobody waits
  // for the result.
  engine.onProposal = proposalId => void slicePlans.accept(proposalId, [])
  const completion = new TaskCompletion(
    records,
    places,
    work,
    settingsOf,
    settings,
    createCommitMessageDrafts(backend).keepRefused,
  )
  const isDone = (task: Task) => isDoneStatus(TASK_STATUSES, task.status)
  /** Tells if the person has completed a task themselves. Otherwise, its threads still count as unread. */
  function wasEndedByPerson({ id }: Task): boolean {
    // Only the last change of status counts, which relies on the entries being listed in order of
    // time. If a person moved the task first and an agent moved it last, the result is false. It
    // is also false if the task was never moved.
    const moves = records.store.listParts('entry', id).filter(({ event }) => event?.kind === 'statusChanged')
    return moves.at(-1)?.author === 'user'
  }
  // Runs after changes to the records, with the tasks as they were before. A task without a former
  // state is new, so it neither settles threads nor causes a notification.
  records.onChange((projectId, changed, before) => {
    for (const task of changed) {
      const former = before.get(task.id)
      // Reacts only to the step from open to done. Editing a task that is already done doesn't
      // settle its threads again.
      if (former && !isDone(former) && isDone(task) && wasEndedByPerson(task)) work.settleTask(task.id)
      const told = former && resolveTaskNotification(settings(), former, task)
      // A plan that is accepted automatically needs no notification.
      const isSettled =
        task.workflow.reason === 'proposalPending' && settingsOf(task).effective.autoAcceptSlicePlans.value
      // Lets the receiver tell an error that came before any agent had begun from one that
      // interrupted an agent's work.
      const isUnstarted = task.workflow.state === 'error' && !engine.hasAgentBegun(task.id)
      if (told && !isSettled)
        backend.emit('task:notification', { projectId, taskId: task.id, ...told, isUnstarted })
    }
  })

  // Runs one edit in the task's project and returns the task as it is afterwards. It has to be
  // read again, because the object from before may not show the change. Inside this function, work
  // is the edit and not the agents.
  function change(taskId: string, work: Parameters<typeof records.edit>[1]): Task {
    records.edit(records.get(taskId).projectId, work)
    return records.get(taskId)
  }
  // Assigns an environment, or takes it away with null. If it is the same as before, nothing is
  // written and the timeline gets no entry. The former value is read first because the event names
  // it, and the update runs inside keepPlaces so that this can compare the places before and
  // after.
  function setEnv(taskId: string, envId: string | null, created = false): Task {
    return change(taskId, edit => {
      const from = edit.get(taskId).envId
      if (from === envId) return
      keepPlaces(edit, () => edit.update(taskId, { envId }))
      rejoinParts(edit, taskId)
      edit.event(taskId, 'user', { kind: 'envAssigned', envId, from, created })
    })
  }

  /** Tasks that are moved as soon as their agent has ended. The next move of the same task has to wait for that. */
  const stopping = new Map<string, Promise<void>>()

  // Compares the whole text, so with the prefix 'wt:' the folder /tree finds the task with
  // 'wt:/tree', but /tree/ doesn't. Searches all projects and returns the first match.
  function findTaskIn(cwd: string): Task | null {
    const envId = WORKTREE + cwd
    for (const projectId of records.store.listProjects())
      for (const task of records.tasksOf(projectId).values()) if (task.envId === envId) return task
    return null
  }
  // Stays undefined until useAutomations is called. The service is created before the automations
  // are known.
  let workflows: TaskWorkflows | undefined
  function requireWorkflows(): TaskWorkflows {
    if (!workflows) throw new Error('There are no automations here.')
    return workflows
  }

  // Changed settings may allow waiting tasks to continue.
  backend.onEvent('settings:changed', () => engine.lookEverywhere(true))

  const pulls = followPulls(records, completion)
  let hasBegun = false
  /** Starts the service. That happens with the first request or event, because the database may have to be repaired before. */
  function begin(): void {
    // The flag is set before the work below, so that a call that arrives during that work returns
    // at once.
    if (hasBegun) return
    hasBegun = true
    // The engine is woken last, so it finds the records as the two steps before it have left them.
    deletion.purgeOld()
    completion.settleInterrupted()
    engine.wake()
  }
  // Wraps handlers so that each one starts the service before it does its own work. The payload
  // has the type never because handlers with different payloads pass through the same function;
  // the cast only satisfies the type checker.
  const afterBegin = (handlers: Handlers): Handlers =>
    Object.fromEntries(
      Object.entries(handlers).map(([name, handle]) => [
        name,
        (payload: never, from?: Client) => {
          begin()
          return (handle as (given: never, from?: Client) => unknown)(payload, from)
        },
      ]),
    )

  return {
    handlers: {
      ...commentDrafts.handlers,
      ...afterBegin({
        // Returns a copy, so that a caller can't change the shared list.
        list_task_statuses: () => [...TASK_STATUSES],
        list_tasks: ({ projectId }) => [...records.tasksOf(projectId).values()],
        // Uses find and not get, because a page may still ask for a task that was deleted. The
        // answer is null then.
        get_task({ taskId }) {
          const task = records.find(taskId)
          if (!task) return null
          const { store } = records
          return {
            task,
            timeline: store.listParts('entry', taskId),
            reviews: store.listParts('review', taskId),
          }
        },
        list_task_slice_proposals: ({ taskId }) => records.store.listParts('proposal', taskId),
        list_task_summaries: ({ projectId }) => records.summaries(projectId),
        // Interest is kept per client. A request that names no client counts as one from the own
        // window.
        set_task_project_interest({ projectIds }, from = OWN_WINDOW) {
          records.setInterest(from, projectIds)
          return null
        },
        get_effective_task_settings: ({ taskId }) => settingsOf(records.get(taskId)),
        get_effective_project_task_settings: ({ projectId }) => resolveTaskSettings(settings(), projectId),
        ...taskPullHandlers(records, projectId => places.rootOf(projectId)),
        find_task_for_worktree: ({ cwd }) => findTaskIn(cwd),
        // Unlike findTaskIn, this returns all matching tasks and asks TaskPlaces for the worktree
        // instead of comparing the stored id.
        list_tasks_in_worktree: ({ cwd }) =>
          records.store
            .listProjects()
            .flatMap(projectId => [...records.tasksOf(projectId).values()])
            .filter(task => places.worktreeOf(task) === cwd),
        resolve_task_env({ taskId }) {
          return { cwd: places.folderOf(records.get(taskId)) }
        },

        create_task: ({ projectId, draft, chain }) => createTask(records, projectId, draft, chain),
        update_task: ({ taskId, patch, over }) =>
          change(taskId, edit => {
            // The old values have to be read before the update. The checks compare them with what
            // the writer had seen, and the notes for the timeline need them afterwards.
            const { body, title, size } = edit.get(taskId)
            requireSeen(title, over?.title, patch.title)
            requireSeen(body, over?.body, patch.body)
            // The title is checked only if the patch has one. Otherwise the key is left out, so
            // that a patch for the body alone doesn't touch the title.
            const next = { ...patch, ...(patch.title !== undefined && { title: requireTitle(patch.title) }) }
            edit.update(taskId, next)
            noteReworded(edit, taskId, { title, body })
            // A patch that repeats the current size leaves no entry in the timeline.
            if (next.size !== undefined && next.size !== size)
              edit.event(taskId, 'user', { kind: 'sizeChanged', to: next.size })
            releaseSlice(edit, taskId)
          }),
        update_task_plan: ({ taskId, markdown, over }) =>
          change(taskId, edit => {
            // The plan is compared as text, because that is the form in which the writer has seen
            // it.
            requireSeen(planText(edit.get(taskId).plan), over, markdown)
            editPlan(edit, taskId, markdown)
            releaseSlice(edit, taskId)
          }),
        update_task_overrides: ({ taskId, patch }) =>
          change(taskId, edit => {
            // The patch is merged into the overrides. A null in it removes an override, so the
            // inherited value applies again.
            edit.update(taskId, { overrides: patchOverrides(edit.get(taskId).overrides, patch) })
          }),
        // Moves a task and, if allowed, first stops the agents that the move would interrupt. If
        // there is nothing to wait for, the function reaches its end without an await, so the move
        // is stored before the call returns. Errors still arrive as a rejected promise.
        async move_task({ cancelRunningStep, allowLowDisk, from, isWayBack, ...request }) {
          const { taskId, status } = request
          // Waits only if an earlier move of this task is still stopping agents. The task is read
          // after that, because the earlier move may have changed it.
          if (stopping.has(taskId)) await stopping.get(taskId)
          const task = records.get(taskId)
          // Refuses a move that was meant for a status the task has left. If the task is already
          // where the move would take it, the move passes.
          requireStillIn(TASK_STATUSES, task, { from, to: status })
          // Changing the order within a column stays possible while the task is being completed.
          if (task.status !== status) completion.requireNotCompleting(task)
          // Reads the records anew at each call, because stopping an agent changes them.
          const listWorking = () =>
            listResting(records.tasksOf(task.projectId), records.get(taskId), status).filter(isTaskAtWork)
          // Repeated, because an agent may start on the next part while another one is being stopped.
          for (let working = listWorking(); working.length; working = listWorking()) {
            // Thrown before any agent is stopped and before the move is stored, so the caller can
            // ask the person and send the request again with cancelRunningStep.
            if (!cancelRunningStep) throw new Error('stepRunning:An agent works on this task.')
            // On the way back, what was released is cleared up only after all agents have stopped.
            // The entry is removed even if that fails, so a failure doesn't block later moves of
            // the task.
            const end = Promise.all(working.map(({ id }) => engine.stop(id)))
              .then(() => (isWayBack ? released.clearUp(taskId) : undefined))
              .finally(() => stopping.delete(taskId))
            // The callback that removes the entry runs later than this line, so it can't come
            // before the entry is set.
            stopping.set(taskId, end)
            await end
          }
          // Comes after the checks, so that a refused move doesn't leave the permission behind.
          if (allowLowDisk) engine.allowLowDisk(taskId)
          moveTask(records, request)
          // Has to follow the move, because it looks at the project's tasks in their new places.
          if (isWayBack) released.holdAgain(task.projectId)
          return records.get(taskId)
        },
        set_task_blocked_by: ({ taskId, blockerIds }) =>
          change(taskId, edit => setBlockers(edit, taskId, blockerIds)),
        set_task_parent: ({ taskId, parentId }) => change(taskId, edit => setParent(edit, taskId, parentId)),
        set_task_relations: ({ taskId, ...relations }) =>
          change(taskId, edit => setRelations(edit, taskId, relations)),
        find_task_starts: ({ taskId, change: idea }) =>
          findTaskStarts(records, taskId, idea, task => engine.whenStarts(task)),
        set_task_env({ taskId, envId }) {
          const task = setEnv(taskId, envId)
          // The folder is the id without its prefix: 'wt:/tree' gives /tree. Null and other kinds
          // of environments have no folder to settle.
          if (envId?.startsWith(WORKTREE)) places.settle(task, envId.slice(WORKTREE.length))
          return task
        },
        // The worktree is created first. If that fails, the task keeps the environment it had.
        async create_task_env({ taskId, allowLowDisk }) {
          const worktree = await places.create(records.get(taskId), allowLowDisk)
          return { task: setEnv(taskId, WORKTREE + worktree.path, true), worktree }
        },
        // The batch id stands for everything deleted by this request. The commands to restore or
        // purge take it back.
        delete_task: ({ taskId, deleteChildren }) => ({ batchId: deletion.delete(taskId, deleteChildren) }),
        restore_task_batch({ batchId }) {
          const restored = deletion.restore(batchId)
          // The first task is enough to find the project. If nothing was restored, there is
          // nothing to hold.
          if (restored[0]) released.holdAgain(restored[0].projectId)
          return restored
        },
        purge_deleted_tasks({ batchId }) {
          records.store.purge(batchId)
          return null
        },

        // The comment is stored before its draft is settled. If storing it throws, the draft isn't
        // touched and the text isn't lost.
        add_task_comment({ taskId, body, attachments }) {
          const entry = comments.add(taskId, body, attachments)
          commentDrafts.settle(taskId, records.get(taskId).projectId, body)
          return entry
        },
        edit_task_comment: ({ entryId, body, attachments, over }) =>
          comments.edit(entryId, body, attachments, over),
        delete_task_comment: ({ entryId }) => ({ batchId: deletion.deleteComment(entryId) }),
        restore_task_comment: ({ entryId }) => deletion.restoreComment(entryId),

        link_ai_thread_to_task({ taskId, threadId }) {
          const { number: taskNumber, projectId } = records.get(taskId)
          work.link(threadId, { kind: 'task', taskId, projectId, taskNumber })
          return null
        },
        reply_to_task_comment: ({ entryId }) =>
          replyToComment({ records, places, work, settingsOf }, entryId),
        prepare_task_suggestion: ({ projectId, body }) =>
          prepareTaskSuggestion(settings(), places.rootOf(projectId), body),
        normalize_task_suggestion: ({ raw }) => normalizeTaskSuggestion(settings(), raw),

        // Without a run id, this stops whatever goes on for the task, including its completion.
        // With one, only that run is meant and the completion is left alone.
        async stop_task_step({ taskId, runId }) {
          if (!runId) await completion.stop(taskId)
          await engine.stop(taskId, runId)
          const task = records.get(taskId)
          // The run may have ended before the request arrived, and the task may have gone on to
          // another step. The error says so, because the caller would otherwise take the task for
          // stopped.
          if (runId && isTaskUnderWay(task))
            throw new Error(
              `#${task.number} had gone on to other work by then. Stop that, too, if you mean it.`,
            )
          return task
        },
        retry_task_step({ taskId, allowLowDisk }) {
          // Only an explicit true allows work with little disk space.
          engine.retry(taskId, allowLowDisk === true)
          return records.get(taskId)
        },
        approve_task_review: ({ taskId }) => completion.approve(taskId),
        withdraw_task_approval: ({ taskId }) => completion.withdraw(taskId),
        // Checks that the task is still where the person saw it, then completes it. If
        // runPostCompletion is left out, the action after completion runs; only false prevents it.
        complete_task({ from, taskId, runPostCompletion }) {
          const to = statusOfRole(TASK_STATUSES, 'done')!.id
          requireStillIn(TASK_STATUSES, records.get(taskId), { from, to })
          return completion.complete(taskId, runPostCompletion !== false)
        },
        retry_task_post_completion: ({ taskId }) => completion.complete(taskId, true),
        preview_task_completion: ({ taskId }) => completion.preview(taskId),
        commit_task_changes: ({ taskId }) => completion.commitChanges(taskId),
        // Sends a task back to implementation with the chosen findings. The checks, the reset, the
        // comments and the move happen in one edit. The checks come first, so a refused request
        // writes nothing.
        request_task_fixes({ taskId, findings }) {
          if (!findings.length || findings.length > MAX_FIXES)
            throw new Error(`Pick between 1 and ${MAX_FIXES} things to fix.`)
          return change(taskId, edit => {
            const { workflow } = edit.get(taskId)
            if (isTaskAtWork(edit.get(taskId))) throw new Error('An agent works on this task. Stop it first.')
            completion.requireReview(edit.get(taskId))
            // Clears what the last round left, including the result of a completion, and counts
            // the rounds of fixes from 0 again. Other fields of the workflow are kept.
            const fresh = { state: 'idle', step: null, reason: null, completion: null, fixRounds: 0 } as const
            edit.update(taskId, { workflow: { ...workflow, ...fresh, fixes: findings } })
            // Findings of agents are stored in their reviews. The person's own wishes are only in this request, so they are added
            // as comments.
            for (const { body, severity } of findings)
              if (!severity) edit.entry(taskId, 'user', { kind: 'comment', body, attachments: [] })
            // The move comes last, so that the fixes are already stored when the task enters the
            // new status.
            putInStatus(edit, taskId, statusOfRole(TASK_STATUSES, 'implementing')!.id, 'user')
          })
        },
        accept_task_slice_proposal: ({ proposalId, edits }) => slicePlans.accept(proposalId, edits),
        reject_task_slice_proposal: ({ proposalId, comment, edits = [] }) =>
          slicePlans.reject(proposalId, comment, edits),

        list_task_workflow_automations: ({ projectId }) => requireWorkflows().list(projectId),
        customize_task_workflow: ({ projectId, step, size }) =>
          requireWorkflows().customize(projectId, step, size),
        reset_task_workflow: ({ projectId, step, size }) => requireWorkflows().reset(projectId, step, size),
        get_task_workflow_automation: ({ automationId }) => requireWorkflows().builtin(automationId),
      }),
    },
    useForge(forge) {
      completion.forge = forge
    },
    pulls: {
      // An event may arrive before the first request, so it has to start the service, too.
      opened(cwd, pull) {
        begin()
        pulls.opened(cwd, pull)
      },
      merged(pull, isAlsoCalled) {
        begin()
        pulls.merged(pull, isAlsoCalled)
      },
    },
    useAutomations(automations) {
      // Set before the engine hears of the automations, so that both work with the same object.
      workflows = new TaskWorkflows(automations, settings)
      engine.useAutomations(workflows, automations)
      // Starts even if no page shows a board, so that agents continue with the tasks.
      automations.onChange(begin)
    },
    // This member and those below don't start the service. They work directly on the places, the
    // engine or the records.
    goOn: (taskId, inPlaceOf) => places.goOn(taskId, inPlaceOf),
    findWork: taskId => engine.findWork(taskId),
    continuePaid: () => engine.continuePaid(),
    leaveWorktree: (path, reason) => places.leave(path, reason),
    followMoves: () => records.followMoves(),
    noteMerged(path) {
      const task = findTaskIn(path)
      if (task) records.edit(task.projectId, edit => edit.update(task.id, { isMerged: true }))
    },
    commitTrailerIn(cwd) {
      const task = findTaskIn(cwd)
      // Gives null if no task has this worktree, without asking the completion.
      return task && completion.trailerOf(task)
    },
    // The author 'ai' is what sets this apart from a comment added by a person's request.
    comment: (taskId, body) => comments.add(taskId, body, [], 'ai'),
    close: () => engine.close(),
  }
}
