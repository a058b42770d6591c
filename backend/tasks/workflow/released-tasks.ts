import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { isTaskUnderWay } from '@shared/tasks/workflow-rules.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import { putInStatus } from '../move-task.ts'
import type { TaskRecords } from '../task-records.ts'
import type { TaskPlaces } from './task-places.ts'
import type { TaskEngine } from './task-workflow.ts'

/** Tells if a task has to wait until others are completed. */
const isHeld = ({ facts, workflow }: Task): boolean =>
  facts.blocked || (workflow.state === 'waitingOnChildren' && facts.childDone < facts.childTotal)

/**
 * Remembers tasks whose agents began because a blocking task was completed or deleted. If the person undoes that, these tasks
 * wait again, unless somebody has worked on them since.
 */
export class ReleasedTasks {
  /** For each of these tasks, its record from before its agents began. */
  private readonly released = new Map<string, { former: Task; at: number }>()

  constructor(
    private readonly records: TaskRecords,
    private readonly work: AgentWork,
    private readonly places: TaskPlaces,
    private readonly engine: Pick<TaskEngine, 'listAgentsOf' | 'stop'>,
  ) {
    records.onChange((_, changed, before) => {
      for (const task of changed) {
        const former = before.get(task.id)
        if (former && isHeld(former) && !isHeld({ ...former, facts: task.facts }))
          this.released.set(task.id, { former, at: Date.now() })
      }
    })
  }

  /** Called when the person has undone a move or a deletion. Stops agents that shouldn't have begun. */
  holdAgain(projectId: string): void {
    for (const task of this.records.tasksOf(projectId).values()) {
      const { at, former } = this.released.get(task.id) ?? {}
      if (!former || !isHeld({ ...former, facts: task.facts })) continue
      this.released.delete(task.id)
      const hasGoneOn = task.workflow !== former.workflow || task.status !== former.status
      if (!hasGoneOn || this.isTaken(task, at!)) continue
      this.putBack(task, former).catch((error: unknown) =>
        console.error('[tasks] a task that waits again could not be put back:', error),
      )
    }
  }
  /**
   * Cleans up after an agent that was started by mistake. Removes the worktree that was made for it, and archives its threads.
   * Both stay if the person has written in a thread, or if the agent has left changes.
   */
  async clearUp(taskId: string): Promise<void> {
    const task = this.records.get(taskId)
    const events = this.records.store.listParts('entry', taskId).map(({ event }) => event)
    const since = events.slice(events.findLastIndex(event => event?.kind === 'statusChanged') + 1)
    if (!since.some(event => event?.kind === 'envAssigned' && event.created)) return
    const begun = since.filter(event => event?.kind === 'threadLinked').length
    const known = task.workflow.step ? task.workflow.threads[task.workflow.step] : []
    const threads = known.slice(known.length - begun)
    if (threads.some(threadId => this.work.isLed(threadId))) return
    const kept = await this.places.removeUnused(task, 'deleted').catch(toErrorMessage)
    if (kept === null) for (const threadId of threads) this.work.archive(threadId)
  }
  private async putBack({ id, projectId }: Task, former: Task): Promise<void> {
    const { records } = this
    const stopping = this.engine.stop(id)
    // The task counts as stopped until its agent and its worktree are gone. Otherwise, another agent would begin in a worktree
    // that is being removed.
    records.edit(projectId, edit => {
      putInStatus(edit, id, former.status, 'user')
      edit.update(id, { rank: former.rank })
    })
    await stopping
    const known = Object.values(former.workflow.threads).flat()
    for (const threadId of Object.values(records.get(id).workflow.threads).flat())
      if (!known.includes(threadId)) this.work.archive(threadId)
    // The worktree was made after the task began by mistake, so it is removed. A new one will include the work of the blocking
    // task.
    if (!former.envId && records.get(id).envId)
      await this.places.removeUnused(records.get(id), 'deleted').catch(console.error)
    const task = records.find(id)
    // The person may have moved the task meanwhile. Then it is left as it is.
    if (task?.status === former.status)
      records.edit(projectId, edit =>
        edit.update(id, { workflow: { ...former.workflow, threads: task.workflow.threads } }),
      )
  }
  /** Tells if the person has done something with the task since, or if its agents have finished a step. */
  private isTaken(task: Task, since: number): boolean {
    const { id } = task
    const news = this.records.store.listParts('entry', id).filter(({ createdAt }) => createdAt > since)
    return (
      this.engine.listAgentsOf(id).some(threadId => this.work.isLed(threadId)) ||
      news.some(
        ({ author, event }) => author === 'user' || (event?.kind === 'stepFinished' && !isTaskUnderWay(task)),
      )
    )
  }
}
