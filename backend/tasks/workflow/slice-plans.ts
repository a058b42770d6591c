import { randomUUID } from 'node:crypto'
import type { ProposedSlice, Task, TaskSliceProposal } from '@shared/contract/task-records.ts'
import type { SliceEdit } from '@shared/contract/tasks.ts'
import { isDoneStatus, isTaskAtWork, statusOfRole } from '@shared/tasks/workflow-rules.ts'
import { putInStatus } from '../move-task.ts'
import { newTask, requireTitle } from '../new-task.ts'
import type { TaskEdit, TaskRecords } from '../task-records.ts'
import { setParent } from '../task-relations.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'
import { describeSliceWishes } from './step-prompts.ts'

const applyEdits = (slices: readonly ProposedSlice[], edits: readonly SliceEdit[]): ProposedSlice[] =>
  slices.map(slice => {
    // Matched by key, so an edit for an unknown key has no effect. Only title, size and plan can
    // be changed; the body and the dependencies stay.
    const edit = edits.find(({ key }) => key === slice.key)
    if (!edit) return slice
    return { ...slice, title: requireTitle(edit.title), size: edit.size, plan: edit.plan }
  })

const statusFor = (role: 'backlog' | 'todo' | 'planned' | 'implementing') =>
  statusOfRole(TASK_STATUSES, role)!.id

export class SlicePlans {
  constructor(private readonly records: TaskRecords) {}

  private find(proposalId: string): { task: Task; proposal: TaskSliceProposal } {
    const found = this.records.store.findPart('proposal', proposalId)
    const task = found && this.records.find(found.taskId)
    // The task must also still point to this proposal. One that another has replaced is refused,
    // even if its own state is pending.
    if (!task || found.part.state !== 'pending' || task.workflow.pendingProposalId !== proposalId)
      throw new Error('This slice plan has been decided already.')
    return { task, proposal: found.part }
  }

  /**
   * Accepts a plan: makes a sub-task of each of its slices (parts). They replace those of an earlier plan on which nobody has
   * begun.
   */
  accept(proposalId: string, edits: readonly SliceEdit[]): Task {
    const { task, proposal } = this.find(proposalId)
    const slices = applyEdits(proposal.slices, edits)
    this.records.edit(task.projectId, edit => {
      // Completed sub-tasks and those released to the person are left out, so a new plan neither
      // changes nor removes them.
      const open = [...edit.tasks.values()].filter(
        ({ parentId, slice, status }) =>
          parentId === task.id && slice && !slice.released && !isDoneStatus(TASK_STATUSES, status),
      )
      // Sub-tasks on which an agent is working right now are in neither `former` nor `begun`, so
      // they stay as they are.
      const former = open.filter(isUntouched)
      // Parts of the former plan on which an agent or the person has begun. Agents would go on with that plan, in the same
      // worktree and before the new parts.
      const begun = open.filter(other => !isUntouched(other) && !isTaskAtWork(other))
      for (const { id } of begun) putInStatus(edit, id, statusFor('backlog'), 'system')
      const kept: Task[] = []
      const ids = new Map<string, string>()
      for (const [order, slice] of slices.entries()) {
        // Sub-tasks are recognized by their title. If the former plan had Login and Search and the
        // new one has Search and Export, Search is updated, Export created and Login removed.
        // Checking `kept` lets two slices of the same title claim two different sub-tasks.
        const old = former.find(other => !kept.includes(other) && other.title === slice.title)
        if (old) kept.push(old)
        const content = {
          title: slice.title,
          body: slice.body ?? '',
          size: slice.size,
          plan: slice.plan.trim() ? { markdown: slice.plan, workstreams: [] } : null,
          slice: { proposalId, order },
        }
        const id = old?.id ?? randomUUID()
        // The sub-task keeps its id, number and status; only its content is replaced.
        if (old) edit.update(id, content)
        else {
          const status = statusFor('planned')
          edit.put({
            ...newTask(edit, this.records.store.takeNumber(task.projectId), task.projectId, id, status),
            ...content,
            chain: task.chain,
            // If the person has chosen other agents for the task, they also work on its sub-tasks.
            ...(task.overrides?.ai && { overrides: { ai: task.overrides.ai } }),
          })
          setParent(edit, id, task.id, 'ai')
        }
        ids.set(slice.key, id)
        // `ids` holds the slices handled so far, so the order of the list matters: a key that
        // isn't in it yet is dropped.
        edit.update(id, { blockedBy: slice.dependsOn.flatMap(key => ids.get(key) ?? []) })
      }
      const gone = former.filter(other => !kept.includes(other))
      for (const { id } of gone) edit.remove(id)
      // The removed tasks form one batch, whose id goes into the event below. If nothing was
      // removed, no batch is made.
      const deletionBatchId = gone.length
        ? this.records.store.deleteBatch({ taskIds: gone.map(({ id }) => id), entryIds: [], orphans: [] })
        : undefined
      edit.putProposal(task.id, { ...proposal, slices, state: 'accepted' })
      const rest = { state: 'idle', step: null, reason: null } as const
      const workflow = { ...edit.get(task.id).workflow, ...rest, pendingProposalId: null }
      edit.update(task.id, { workflow: { ...workflow, acceptedProposalId: proposalId } })
      // In the example of Login, Search and Export, each of the three counts is 1.
      edit.event(task.id, 'user', {
        kind: 'slicePlanResolved',
        state: 'accepted',
        created: slices.length - kept.length,
        updated: kept.length,
        deleted: gone.length,
        ...(begun.length && { shelved: begun.map(({ number }) => number) }),
        ...(deletionBatchId && { deletionBatchId }),
      })
      putInStatus(edit, task.id, statusFor('implementing'), 'user')
    })
    return this.records.get(task.id)
  }

  /** Refuses a plan. The person's wishes are passed on, and an agent makes a new plan. */
  reject(proposalId: string, comment: string, edits: readonly SliceEdit[]): Task {
    const { task, proposal } = this.find(proposalId)
    const slices = applyEdits(proposal.slices, edits)
    // Any slice with an edit counts as corrected, even if the edit repeats its old values.
    const isCorrected = ({ key }: ProposedSlice) => edits.some(edit => edit.key === key)
    const wishes = describeSliceWishes(comment, slices, slices.filter(isCorrected))
    this.records.edit(task.projectId, edit => {
      edit.putProposal(task.id, { ...proposal, slices, state: 'rejected' })
      edit.entry(task.id, 'user', { kind: 'comment', body: comment, attachments: [] })
      const resolved = { created: 0, updated: 0, deleted: 0 }
      edit.event(task.id, 'user', { kind: 'slicePlanResolved', state: 'rejected', ...resolved })
      // Unlike in `accept`, `step` keeps its value here, and sub-tasks of an earlier plan aren't
      // touched.
      const rest = { state: 'idle', reason: null, pendingProposalId: null, wishes } as const
      edit.update(task.id, { workflow: { ...edit.get(task.id).workflow, ...rest } })
      putInStatus(edit, task.id, statusFor('todo'), 'user')
    })
    return this.records.get(task.id)
  }
}

/**
 * A linked implementation thread is enough to count as begun, even if its agent has stopped since.
 */
const isUntouched = (task: Task): boolean =>
  !isTaskAtWork(task) && !task.workflow.threads.implementation.length

/** Marks a sub-task as the person's own, because they have edited it. A new plan no longer replaces it. */
export function releaseSlice(edit: TaskEdit, taskId: string): void {
  const { slice } = edit.get(taskId)
  // Leaves tasks alone that come from no plan, and keeps a second edit from adding the event
  // again.
  if (!slice || slice.released) return
  edit.update(taskId, { slice: { ...slice, released: true } })
  edit.event(taskId, 'user', { kind: 'managedReleased' })
}
