import { randomUUID } from 'node:crypto'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AiNextStep } from '@shared/ai/thread-work.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import type { AiUsageBudgetBlock } from '@shared/ai-usage/budget-block.ts'
import type { TurnEnd } from '../agents/agent-turns.ts'
import { BUDGET_SPENT } from '../ai-usage/budgets.ts'
import type { AgentKnowledge } from './prompts/agent-knowledge.ts'
import { toSteering } from './prompts/change-queue.ts'
import { isPrompt } from './read-view.ts'
import type { Thread } from './thread.ts'
import { beginOwnTurn } from './transcript.ts'

const WOKEN = 'The agent was stopped, and wanted to go on by itself. Shall it?'
const STOPPED_COMMAND = 'You stopped a command of the agent, and it wanted to go on. Shall it?'
const ENDED_COMMAND = 'A command that ran in the background has ended. Go on.'
/** Returns the question to the person if an agent that was stopped may go on. */
const askToGoOn = (ask: string, blocked = false): AiNextStep => ({
  id: randomUUID(),
  blocked,
  ask,
  actions: [{ label: 'Go on', message: 'Go on.' }],
})

interface Turns {
  begin(prompt: QueuedPrompt): void
  run(turnId: string, answer: () => Promise<TurnEnd>): void
  isClosing(): boolean
  findSpentBudget(): AiUsageBudgetBlock | null
  /** How many rounds of tool calls the agent may take in one turn. */
  maxRounds(): number | null
}

/**
 * Work of a thread's agent that no prompt has begun: the agent goes on when a background command has ended. After the person has
 * stopped something, it goes on only when they say so.
 */
export class UnpromptedWork {
  /** True if the person has stopped a background command since the last prompt. Claude Code takes that for a failure, and acts. */
  private hasStoppedCommand = false

  constructor(
    private readonly thread: Pick<
      Thread,
      'agent' | 'background' | 'files' | 'goal' | 'queue' | 'record' | 'work'
    >,
    private readonly knowledge: AgentKnowledge,
    private readonly turns: Turns,
  ) {}

  private get mayGoOn(): boolean {
    return !this.hasStoppedCommand && this.thread.work.mayBegin('agent')
  }
  /** Called when a prompt begins a turn. */
  release(): void {
    this.hasStoppedCommand = false
  }

  /**
   * Begins a turn with what the agent does by itself. If a turn is running, that work belongs to it or to the next one. If the person
   * has stopped something, the agent is cancelled at once: the turn shows what it has said until then, and the person is asked.
   */
  goOn(): void {
    const { record, work } = this.thread
    if (work.isWorking || this.turns.isClosing()) return
    const question = this.mayGoOn ? null : this.hasStoppedCommand ? STOPPED_COMMAND : WOKEN
    this.release()
    const turnId = beginOwnTurn(record)
    void this.noteWaker(turnId)
    this.turns.run(turnId, () => this.letGoOn(question))
  }
  private async letGoOn(question: string | null): Promise<TurnEnd> {
    const { agent, files, record, work } = this.thread
    const isBlocked = this.turns.findSpentBudget()?.action === 'block'
    void files.keepUncommitted()
    if (question) work.cut = 'stop'
    const ending = agent.goOn(this.turns.maxRounds())
    if (question || isBlocked) agent.cancel()
    const end = await ending
    if (question) record.change(view => (view.nextStep = askToGoOn(question)))
    else if (isBlocked) throw new Error(BUDGET_SPENT)
    return end
  }
  /** Names the background command whose end has made the agent go on. */
  private async noteWaker(turnId: string): Promise<void> {
    const { background, record } = this.thread
    const wokenBy = await background.findEnded(record.details.lastTurnCompletedAtMs ?? 0)
    record.change(({ turns }) => {
      const at = turns.findLastIndex(({ id }) => id === turnId)
      if (wokenBy && at >= 0) turns[at] = { ...turns[at]!, wokenBy }
    })
  }

  /**
   * Called when a background command has ended. Wakes an agent that waits, as not all agents notice that themselves. Other commands
   * may still run: a server that the agent has started would otherwise keep it waiting for ever.
   */
  wake(): void {
    const { goal, queue, record, work } = this.thread
    const { view } = record
    work.look()
    if (work.state !== 'waits') return
    if (this.hasStoppedCommand)
      return record.change(() => (view.nextStep ??= askToGoOn(STOPPED_COMMAND, true)))
    if (goal.wake()) return
    const { author, source } = view.turns.findLast(isPrompt) ?? {}
    const prompt = { ...toSteering(ENDED_COMMAND), author, source }
    if (!this.turns.findSpentBudget()) this.turns.begin(prompt)
    // Several commands may end before the budget is raised, and one prompt is enough for all of them.
    else if (!view.queuedPrompts.some(({ text }) => text === ENDED_COMMAND))
      queue.add({ ...prompt, dispatchError: BUDGET_SPENT })
  }
  /** Lets the agent go on if a background command ended during the turn that is over now. */
  goOnAfterTurn(): void {
    const { agent, record } = this.thread
    if (agent.session?.hasGoneOn) this.goOn()
    // The background command for which the agent waits may have ended before the turn did. An agent that has gone on by itself when
    // a command ended knows of that one.
    const { backgroundTasks, turns } = record.view
    const last = turns.findLast(isPrompt)?.submittedAtMs ?? 0
    const ended = backgroundTasks.filter(({ endedAtMs }) => (endedAtMs ?? 0) > last)
    if (ended.some(({ id }) => turns.every(({ wokenBy }) => wokenBy !== id))) this.wake()
  }

  /**
   * Notes that the person has stopped a called agent. This thread's agent may do the stopped work itself, so it only goes on when
   * the person says so.
   */
  noteStopped(agent: string, report: string): void {
    const { record, work } = this.thread
    this.knowledge.keepReport(agent, `The person has stopped this work.\n\n${report}`.trim())
    if (!work.mayBegin('others')) return
    const question = askToGoOn(
      `You stopped ${agent}. Shall this agent go on without it?`,
      work.state === 'waits',
    )
    record.change(view => (view.nextStep ??= question))
  }
  /** Stops a background command for the person, and tells the agent who did that. */
  async stopCommand(taskId: string): Promise<void> {
    const { background, work } = this.thread
    const note = `The person has stopped the background command "${background.commandOf(taskId)}". Don't start it again unless they ask for it.`
    this.hasStoppedCommand = !work.isWorking
    if (!(await this.knowledge.tellNow(note))) this.knowledge.keepReport('Orvo', note)
    await this.restrain()
    await background.stop(taskId)
  }
  /**
   * Makes an agent that was stopped ask for permission until its next prompt. If it went on by itself with full access, it could
   * change a file before Orvo can cancel it.
   */
  async restrain(): Promise<void> {
    const { agent, record, work } = this.thread
    const { session } = agent
    if (work.isWorking || this.mayGoOn || !session?.isOpen) return
    const { mode = record.view.mode } = session.options
    await session.apply({ ...record.view, mode, permissionMode: ASKS_FIRST }).catch(({ message }: Error) => {
      console.warn('[ai] a stopped agent keeps its permission mode:', message)
    })
  }
}
