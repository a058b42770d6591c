import type { Task } from '@shared/contract/task-records.ts'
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
  async holdAgain(projectId: string): Promise<void> {
    const tasks = [...this.records.tasksOf(projectId).values()]
    await Promise.all(tasks.map(task => this.holdIfReleased(task)))
  }
  private async holdIfReleased(task: Task): Promise<void> {
    const { id, projectId } = task
    const { at, former } = this.released.get(id) ?? {}
    if (!former || !isHeld({ ...former, facts: task.facts })) return
    this.released.delete(id)
    if (this.isTaken(task, at!)) return
    await this.engine.stop(id)
    const isNew = (threadId: string) => !Object.values(former.workflow.threads).flat().includes(threadId)
    for (const threadId of Object.values(this.records.get(id).workflow.threads).flat())
      if (isNew(threadId)) this.work.archive(threadId)
    // Made later, it has what the task waits for.
    if (!former.envId && this.records.get(id).envId)
      await this.places.removeUnused(this.records.get(id), 'deleted').catch(console.error)
    if (!this.records.find(id)) return
    this.records.edit(projectId, edit => {
      const { threads } = edit.get(id).workflow
      putInStatus(edit, id, former.status, 'user')
      edit.update(id, { rank: former.rank, workflow: { ...former.workflow, threads } })
    })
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
