import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import { putInStatus } from '../move-task.ts'
import type { TaskRecords } from '../task-records.ts'
import type { TaskPlaces } from './task-places.ts'
import type { TaskEngine } from './task-workflow.ts'

/** Other tasks must be done before it goes on. */
const isHeld = ({ facts, workflow }: Task): boolean =>
  facts.blocked || (workflow.state === 'waitingOnChildren' && facts.childDone < facts.childTotal)

/**
 * Tasks that went on because what they waited for was done or gone. Whoever takes that back didn't mean them to, so they
 * wait again, unless somebody has a hand in them by now.
 */
export class ReleasedTasks {
  /** As they stood before. */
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

  /** Something was taken back. */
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
   * Nobody wanted the agent that is stopped now: the worktree that was made for it goes, and its threads out of sight. Where
   * the person had a say in them, or the agent left something, both stay.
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
    // Stopped it stays until its agent and its worktree are gone: another agent would begin in what vanishes.
    records.edit(projectId, edit => {
      putInStatus(edit, id, former.status, 'user')
      edit.update(id, { rank: former.rank })
    })
    await stopping
    const known = Object.values(former.workflow.threads).flat()
    for (const threadId of Object.values(records.get(id).workflow.threads).flat())
      if (!known.includes(threadId)) this.work.archive(threadId)
    // Made later, it has what the task waits for.
    if (!former.envId && records.get(id).envId)
      await this.places.removeUnused(records.get(id), 'deleted').catch(console.error)
    const task = records.find(id)
    // Somebody may have moved it meanwhile.
    if (task?.status === former.status)
      records.edit(projectId, edit =>
        edit.update(id, { workflow: { ...former.workflow, threads: task.workflow.threads } }),
      )
  }
  /** The person goes on with it, or the agents have done their part already. */
  private isTaken({ id, workflow }: Task, since: number): boolean {
    const news = this.records.store.listParts('entry', id).filter(({ createdAt }) => createdAt > since)
    const isGoing = ['queued', 'running', 'awaitingInput'].includes(workflow.state)
    return (
      this.engine.listAgentsOf(id).some(threadId => this.work.isLed(threadId)) ||
      news.some(({ author, event }) => author === 'user' || (event?.kind === 'stepFinished' && !isGoing))
    )
  }
}
