import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { ThreadAgent } from './thread-agent.ts'
import type { ThreadRecord } from './thread-record.ts'

export type ThreadPlace = Pick<AiSessionView, 'cwd' | 'projectRootPath' | 'target'>

/** The folder where a thread's agent works. */
export class ThreadFolder {
  /** Resolves when the folder is ready. */
  moving: Promise<void> | undefined
  /** Resolves when the agent in the old folder has ended, after the person chose another place. */
  private choosing = Promise.resolve()
  stopWaiting = (): void => {}

  constructor(
    private readonly record: ThreadRecord,
    private readonly agent: ThreadAgent,
    private readonly prepare: (view: AiSessionView) => Promise<ThreadPlace>,
  ) {}

  private moveIn(): Promise<void> {
    const { record } = this
    const move = async () => {
      await this.choosing
      const place = await this.prepare(record.view)
      if (place.cwd !== record.view.cwd) return await this.moveTo(place)
      record.change(view => Object.assign(view, place))
      record.tellFolder()
    }
    this.moving ??= move().finally(() => (this.moving = undefined))
    this.moving.catch(() => {})
    return this.moving
  }
  /** Creating a worktree may take minutes, because its hooks install things. Stop doesn't wait for it; the next turn does. */
  async enter(): Promise<void> {
    await Promise.race([this.moveIn(), new Promise<void>(done => (this.stopWaiting = done))])
  }
  /** Creates the thread's worktree, which a custom agent may need before the thread's own first prompt. */
  async enterNewWorktree(): Promise<void> {
    const { cwd, projectRootPath, target } = this.record.view
    // The worktree is created even while a turn is being stopped. Without it the agent would work in the project's folder.
    if (target === 'newWorktree' && cwd === projectRootPath) await this.moveIn()
  }
  /** Ends the agent, because a running agent can't change its folder. The next prompt starts a new agent in the thread's place. */
  private async moveTo(place: ThreadPlace): Promise<void> {
    this.record.change(view => Object.assign(view, place))
    await this.agent.close()
  }
  /** Changes the place of a thread that has no turns yet. The chat of a pull request follows its checkout at any time. */
  async choose({ target, cwd, projectRootPath }: ThreadPlace): Promise<void> {
    const { view } = this.record
    const isThere = view.target === target && view.cwd === cwd
    const isSettled = view.turns.length > 0 && view.link?.kind !== 'pullRequestChat'
    if (isSettled || isThere) return
    const moving = this.moveTo({ target, cwd, projectRootPath })
    this.choosing = moving.catch(() => {})
    await moving
  }
}
