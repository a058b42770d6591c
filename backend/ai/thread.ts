import { randomUUID } from 'node:crypto'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { ENDED, FAILED, STOPPED } from '@shared/ai/held-prompts.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { AiUsageBudgetBlock } from '@shared/ai-usage/budget-block.ts'
import type { AiUsageWindow } from '@shared/contract/ai-usage.ts'
import { type AiSessionEvent, OUT_OF_TURNS } from '@shared/ai/session-events.ts'
import type { AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import { isByPerson } from '@shared/ai/turn-origins.ts'
import type { AiNextStep } from '@shared/ai/thread-work.ts'
import { recordTurnTimingEvent } from '@shared/ai/turn-timing.ts'
import type { AiSessionSettingsUpdate } from '@shared/ai/session-spec.ts'
import { type AiMode, ASKS_FIRST, isFullAccessModeValue } from '@shared/ai-modes.ts'
import type { PromptReply } from '@shared/contract/ai.ts'
import { reasonOf, toNotStartedError } from '@shared/errors.ts'
import { BUDGET_SPENT } from '../ai-usage/budgets.ts'
import type { LooseAnswer } from '../ai-usage/note-turn.ts'
import { FailedTurn, type TurnEnd } from '../agents/agent-turns.ts'
import type { TurnUsage } from '../agents/turn-usage.ts'
import { allowsAll, findPlanOption, isPlanning } from '../agents/config-options.ts'
import type { Client } from '../clients.ts'
import { findUntrusted } from '../git/trust.ts'
import type { Database } from '../storage/database.ts'
import { AgentKnowledge, type KnowledgeHost } from './prompts/agent-knowledge.ts'
import { BackgroundTasks } from './background-tasks.ts'
import { decideDelivery } from './prompts/decide-delivery.ts'
import { GoalKeeper } from './goal-keeper.ts'
import { type Origin, toQueuedPrompt, toSteering } from './prompts/change-queue.ts'
import { dropPendingInput, recordAnswer, withKnownChange } from './requests/pending-input.ts'
import { RequestAnswers } from './requests/request-answers.ts'
import { Steering } from './prompts/steering.ts'
import { Subagents } from './subagents.ts'
import { summarizeThread } from './summarize-thread.ts'
import { type AgentSource, StartStopped, ThreadAgent } from './thread-agent.ts'
import { ThreadFolder, type ThreadPlace } from './thread-folder.ts'
import { forgetAnswered, keepUntold } from './prompts/untold-prompts.ts'
import { ThreadFiles } from './turn-files/thread-files.ts'
import { type QueueHost, ThreadQueue } from './prompts/thread-queue.ts'
import type { ThreadRecord } from './thread-record.ts'
import { asksNothing, type Rights } from './thread-rights.ts'
import { dropReachedSettings, ThreadSettings } from './thread-settings.ts'
import { findCall, isPrompt, listOpenCalls } from './read-view.ts'
import { beginTurn, finishTurnItems, recordHistory, type TurnStart } from './transcript.ts'
import { UnpromptedWork } from './unprompted-work.ts'
import { WorkState } from './work-state.ts'

export type PermissionRequest = Extract<AiSessionEvent, { kind: 'permission-request' }>

export interface ThreadHost extends AgentSource, KnowledgeHost, QueueHost {
  database(): Database
  emitEvent(sessionKey: string, event: AiSessionEvent, to?: readonly Client[]): void
  maxGoalRetries(): number
  /** How many rounds of tool calls an agent may take for one prompt. Null without a limit. */
  maxTurns(agentId: string): number | null
  /** Returns the folder in which the thread's agent works. Creates the thread's worktree if it is missing. */
  prepareFolder(view: AiSessionView): Promise<ThreadPlace>
  /** Stops agents that the thread's agent has started in threads of their own, and its calls to the page. */
  stopCalled(threadId: string): void
  /** Tells if the thread has active monitors. */
  hasMonitors(threadId: string): boolean
  /** Tells if the agent may do what it asks for without the person being asked. */
  ruleFor(view: AiSessionView, request: PermissionRequest): AgentToolRule
  noteTurn(view: AiSessionView, turnId: string, usage: TurnUsage | null): Promise<void>
  noteAnswer(answer: LooseAnswer): Promise<void>
  /** Returns the agent's budget if it is spent, and the person wants to be asked then or blocked. */
  findSpentBudget(agentId: string): AiUsageBudgetBlock | null
  noteLimits(agentId: string, windows: AiUsageWindow[]): void
  /** Records that an agent refused to work because nobody is signed in. */
  noteSignedOut(agentId: string): void
}

const ENDINGS: Record<string, string> = {
  refusal: 'The agent declined to go on with this. Change the prompt and send it again.',
  max_tokens: 'The answer reached the longest length that the agent allows. Send "continue" to go on.',
  max_turn_requests: OUT_OF_TURNS,
}
/** Events for which the page shows a notification. */
const NOTIFYING = new Set<AiSessionEvent['kind']>(['permission-request', 'question-request'])

/** Returns the question to the person how an automation goes on after they refused what its agent wanted to do. */
const askAfterRefusal = (): AiNextStep => ({
  id: randomUUID(),
  blocked: true,
  recap: 'The automation waits, because you refused what its agent wanted to do.',
  ask: 'What shall the agent do instead?',
  actions: [{ label: 'Go on without it', message: 'Go on without it.' }],
})

/** A thread with its running turn, its queue, and its requests to the person. */
export class Thread {
  readonly record: ThreadRecord
  readonly work: WorkState
  readonly agent: ThreadAgent
  readonly goal: GoalKeeper
  readonly files: ThreadFiles
  readonly folder: ThreadFolder
  readonly queue: ThreadQueue
  private readonly settings: ThreadSettings
  readonly background: BackgroundTasks
  private readonly knowledge: AgentKnowledge
  private readonly steering: Steering
  readonly unprompted: UnpromptedWork
  readonly requests: RequestAnswers
  private readonly subagents: Subagents
  private readonly host: ThreadHost
  private isClosing = false
  /** Mode of the running turn. It may differ from the thread's, because a prompt can have a mode of its own. */
  private turnMode: AiMode = 'agent'

  constructor(record: ThreadRecord, host: ThreadHost) {
    this.record = record
    this.host = host
    this.work = new WorkState(record, {
      isAgentRunning: () => this.agent.isRunning,
      hasMonitors: () => host.hasMonitors(record.view.threadId),
    })
    this.subagents = new Subagents(record)
    this.background = new BackgroundTasks(
      record,
      () => this.agent.session?.mark,
      () => this.unprompted.wake(),
    )
    this.files = new ThreadFiles(record, () => host.database())
    this.agent = new ThreadAgent(record, host, {
      event: event => this.hear(event),
      files: files => this.files.note(files),
      allow: toolId => this.files.allow(toolId),
      wantsTurn: () => this.unprompted.goOn(),
      ended: () => this.work.look(),
    })
    this.folder = new ThreadFolder(record, this.agent, view => host.prepareFolder(view))
    this.settings = new ThreadSettings(record, this.agent)
    this.queue = new ThreadQueue(record, host, {
      work: this.work,
      begin: (prompt, start) => this.begin(prompt, start),
      steer: () => this.cutTurn('steer'),
      continueGoal: () => this.goal.continue(),
      findSpentBudget: () => this.spentBudget,
    })
    this.knowledge = new AgentKnowledge(record, this.agent, host)
    this.steering = new Steering(record, this.agent, this.queue, this.knowledge, {
      mode: () => this.turnMode,
      isStopped: () => this.work.cut === 'stop',
    })
    this.requests = new RequestAnswers(this, {
      begin: (prompt, start) => this.begin(prompt, start),
      ruleFor: request => host.ruleFor(record.view, request),
    })
    this.unprompted = new UnpromptedWork(this, this.knowledge, {
      begin: prompt => this.begin(prompt, { recordHistory: false }),
      run: (turnId, answer) => this.run(turnId, answer),
      isClosing: () => this.isClosing,
      findSpentBudget: () => this.spentBudget,
      maxRounds: () => host.maxTurns(this.view.provider),
    })
    this.goal = new GoalKeeper(
      record,
      () => host.maxGoalRetries(),
      (text, notes) => {
        if (!this.work.mayBegin('thread')) return
        const { spentBudget } = this
        if (spentBudget && !this.goal.isAgreed(spentBudget)) this.goal.pause(BUDGET_SPENT)
        else this.begin(toSteering(text), { recordHistory: false, notes })
      },
      // Nobody looks after a goal, so its agent only waits for what is known to run.
      () => this.work.state === 'waits' && this.work.hasBackgroundWork,
    )
  }

  private get view(): AiSessionView {
    return this.record.view
  }
  private get spentBudget(): AiUsageBudgetBlock | null {
    return this.host.findSpentBudget(this.agent.account)
  }
  /**
   * Rights of the thread's agent at this moment. The running prompt may have a mode of its own. If the person has chosen a lower
   * permission mode, Orvo allows nothing more by itself, even if the agent only follows in its next turn.
   */
  get rights(): Rights {
    const { view } = this
    if (!this.isWorking) return view
    const { permissionMode = view.permissionMode, provider } = view.pendingSettings ?? {}
    const isLess = !provider && !asksNothing(view, permissionMode)
    return { ...view, mode: this.turnMode, ...(isLess && { permissionMode }) }
  }
  get isWorking(): boolean {
    return this.work.isWorking
  }
  /** True while the thread works, or will continue without a new prompt. Such a thread stays in memory. */
  get isInUse(): boolean {
    const { state } = this.work
    return state === 'works' || state === 'waits' || this.agent.isInUse || this.view.goal?.status === 'active'
  }

  /**
   * Sends a prompt or adds it to the queue. If `from` has no author and no source, the person wrote it. If it has a
   * `dispatchError`, the prompt waits until the person sends it.
   */
  send(
    request: AiPromptRequest,
    from: Origin & Pick<QueuedPrompt, 'mayExceedBudget' | 'source'> = {},
  ): PromptReply {
    const { nextStepId } = request
    const isProposed = nextStepId !== undefined
    // The proposed step was answered in another window or on a phone, while its button was still shown here.
    if (isProposed && nextStepId !== this.view.nextStep?.id)
      return { ...this.record.answer(), delivery: 'dropped' }
    const prompt = { ...toQueuedPrompt(request, files => this.host.storeFiles(files)), ...from }
    const hasFailed = this.view.status === 'error'
    // When the person writes something new, prompts that were held back after a failure, Stop or a restart are sent, too: their own
    // before it, and those of others after it. Not while the thread is being cleared.
    const isNewWord = !from.author && !from.source && !(request.queuePolicy && hasFailed) && !this.isClosing
    if (isNewWord && !isProposed) this.queue.release(isByPerson)
    const refusal = this.queue.findRefusal(prompt) ?? from.dispatchError ?? this.work.findStop(from.author)
    if (!refusal) this.work.release()
    const delivery = decideDelivery({
      policy: request.queuePolicy,
      isFromOthers: from.author !== undefined,
      refusal,
      state: this.work.state,
      hasFailed,
      isBudgetSpent: this.spentBudget !== null,
      hasQueue: this.queue.isWaiting,
    })
    if (delivery === 'begin') {
      dropPendingInput(this.record)
      this.begin(prompt, request)
      if (isNewWord) this.queue.release()
      return this.record.answer()
    }
    if (request.recordHistory !== false)
      this.record.change(view => recordHistory(view, request.historyText || prompt.text))
    const interrupts = delivery === 'interrupt'
    // After the person has stopped the turn, there is nothing left to steer, so the prompt becomes an ordinary one.
    if (delivery === 'queue' || (this.work.cut === 'stop' && !interrupts)) prompt.kind = 'queue'
    const held = typeof delivery === 'object' && { dispatchError: delivery.heldBy }
    this.queue.add({ ...prompt, ...held }, interrupts)
    if (delivery === 'queue') this.queue.continue()
    if (isNewWord) this.queue.release()
    if (interrupts) this.cutTurn('steer')
    else this.steering.look()
    return {
      ...this.record.answer(),
      delivery: prompt.kind === 'queue' ? 'queued' : 'steered',
      queuedPromptId: prompt.id,
    }
  }
  /** Starts work on a goal. If the person agreed to exceed a spent budget, that holds until the budget resets. */
  startGoal(operationId: string, objective: string, request: AiPromptRequest, isAgreed: boolean): void {
    const agreedUntil = isAgreed ? this.spentBudget?.resetsAtMs : undefined
    const notes = this.goal.start(operationId, objective, agreedUntil)
    if (notes === null) return
    // Sets the mode for the whole thread, because the goal's later turns need it, too.
    const { mode } = request
    if (mode) this.record.change(view => (view.mode = mode))
    const plain = toQueuedPrompt(request, files => this.host.storeFiles(files))
    const prompt = isAgreed ? { ...plain, mayExceedBudget: true as const } : plain
    const modelText = `${notes}\n\n${prompt.modelText ?? prompt.text}`
    if (this.isWorking) this.queue.add({ ...prompt, modelText })
    else this.begin(prompt, { ...request, notes })
  }
  /** Sends the prompts and resumes the goal that a spent budget has held back, if the budget is no longer spent. */
  continuePaid(): void {
    const { goal } = this.view
    if (this.spentBudget) return
    this.queue.continuePaid()
    if (goal?.status === 'paused' && goal.detail === BUDGET_SPENT) this.goal.change(goal.id, 'resume')
  }
  resumeGoal(goalId: string, isAgreed: boolean): void {
    this.work.release()
    this.goal.change(goalId, 'resume', isAgreed ? this.spentBudget?.resetsAtMs : undefined)
  }

  /**
   * Begins a turn with a prompt. Removing the prompt from the queue and adding the turn are stored as one change, so that a crash
   * can neither repeat the prompt nor lose it.
   */
  private begin(prompt: QueuedPrompt, start: TurnStart): void {
    const turnId = beginTurn(this.record, prompt, start)
    keepUntold(this.record, turnId, prompt, isByPerson(prompt) && !start.notes)
    this.work.release()
    this.unprompted.release()
    this.record.answer()
    this.run(turnId, () => this.ask(prompt, start.notes ?? null))
  }
  /** Keeps the report of a called agent for the next prompt. */
  noteReport(agent: string, text: string): void {
    this.knowledge.keepReport(agent, text)
  }
  private run(turnId: string, answer: () => Promise<TurnEnd>): void {
    this.work.run(
      () => this.runTurn(turnId, answer),
      failure => this.continueAfter(failure),
    )
  }
  /** Runs a turn to its end. Returns why it has failed. */
  private async runTurn(turnId: string, answer: () => Promise<TurnEnd>): Promise<string | null> {
    this.files.begin(turnId)
    this.requests.beginTurn()
    const isOfAutomation = this.view.turns.findLast(isPrompt)?.source?.kind === 'automation'
    let failure: string | null = null
    let end: TurnEnd = { reason: 'cancelled', usage: null }
    try {
      end = await answer()
      // The turn counts as cancelled even if the agent reports it as complete, as some do.
      if (this.work.cut) end = { ...end, reason: 'cancelled' }
      failure = ENDINGS[end.reason] ?? null
      if (this.requests.hasRefused && isOfAutomation && !this.work.cut)
        this.record.change(view => (view.nextStep ??= askAfterRefusal()))
    } catch (error) {
      if (error instanceof FailedTurn) end = { ...end, usage: error.usage }
      if (!this.work.cut)
        failure =
          reasonOf(error) === 'stopped'
            ? toNotStartedError((error as Error).message)
            : this.agent.describe(error)
    }
    try {
      await this.finish(turnId, end, failure)
    } catch (error) {
      // The thread becomes free even if closing the turn fails. Otherwise, it could never be used again.
      console.error('[ai] a turn could not be closed:', error)
      this.record.change(view => Object.assign(view, { status: 'error', error: (error as Error).message }))
      this.record.answer()
    }
    this.requests.endTurn()
    return failure
  }
  private async continueAfter(failure: string | null): Promise<void> {
    if (failure?.startsWith('agent-auth-required:')) this.host.noteSignedOut(this.agent.account)
    if (this.isClosing) return
    // A prompt that was written after the failure is sent instead of a retry.
    if (failure && !this.queue.isWaiting) this.goal.retry(failure)
    else this.queue.continue()
    this.unprompted.goOnAfterTurn()
    if (!this.isWorking) await this.settings.applyWhenIdle()
    await this.unprompted.restrain()
  }
  /** Sends a prompt to the agent, and returns how the turn ended. */
  private async ask(prompt: QueuedPrompt, notes: string | null): Promise<TurnEnd> {
    await this.settings.applyPending()
    if (!this.work.cut) await this.folder.enter()
    if (this.work.cut) return { reason: 'cancelled', usage: null }
    const session = await this.agent.open()
    this.turnMode = prompt.mode ?? this.view.mode
    const { level, list, mode: setFor } = session.options
    const isSet = setFor === this.turnMode && level === this.view.permissionMode
    if (!isSet || isPlanning(list) !== (this.turnMode === 'plan'))
      // A question of a task to an agent that works in another mode only asks it to read.
      await session.apply(
        {
          ...this.view,
          mode: this.turnMode,
          automatedReadOnly:
            this.view.automatedReadOnly || (this.turnMode === 'plan' && this.view.mode !== 'plan'),
        },
        ({ message }) => this.agent.noteLevel(message),
      )
    const { blocks, sent } = await this.knowledge.build(session, prompt, this.turnMode, notes)
    await this.files.keepUncommitted()
    if (this.work.cut) return { reason: 'cancelled', usage: null }
    sent()
    this.record.change(view => (view.status = 'streaming'))
    return await session.prompt(blocks, this.host.maxTurns(this.view.provider))
  }
  private async finish(turnId: string, end: TurnEnd, failure: string | null): Promise<void> {
    await this.steering.end()
    const { reason, usage } = end
    const event: AiSessionEvent = failure ? { kind: 'error', message: failure } : { kind: 'done', reason }
    const isCut = reason === 'cancelled' && !failure
    const cutBy = isCut ? (this.work.cut ?? 'stop') : null
    // Some agents end their turn while a command still runs.
    for (const call of listOpenCalls(this.view))
      if (isCut) await this.background.endCommand(call)
      else void this.background.noteCommand(call, call.displayName ?? '')
    // The next turn of a goal starts at once, unless a background command still runs. So the search for such commands has to end
    // first.
    if (this.view.goal?.status === 'active') await this.background.looking
    const { changes: fileChanges, late } = await this.files.summarize(turnId)
    this.subagents.end(isCut || failure !== null)
    finishTurnItems(this.record, event, { ...end, fileChanges, cutBy })
    if (failure) this.queue.hold(FAILED)
    // Record the usage before the next prompt, which may exceed the budget.
    await this.host.noteTurn({ ...this.view, provider: this.agent.account }, turnId, usage)
    this.notify(event)
    this.record.save()
    this.agent.closeWhenIdle()
    await late?.()
  }

  /**
   * Stops the thread, and the agents that its own agent has started. `pausesGoal` is false to stop only the goal's current turn.
   * With `isByPerson`, prompts of other agents and of monitors stay in the queue until the thread is started again.
   */
  stop(pausesGoal: boolean, isByPerson = true): void {
    if (pausesGoal) this.goal.pause()
    if (this.view.goal?.status !== 'active') this.work.stop(isByPerson)
    this.host.stopCalled(this.view.threadId)
    this.queue.hold(STOPPED)
    this.cutTurn('stop')
    this.record.answer()
    // Stored at once. After a crash, other agents and monitors could set the thread to work again otherwise.
    this.record.save()
    void this.unprompted.restrain()
  }
  setArchived(archived: boolean): void {
    // Nobody sees what an archived thread asks, and an automation would wait for the answer for ever.
    if (archived && summarizeThread(this.view, this.record.details).pending.length) this.stop(true)
    this.record.change(view => {
      view.archived = archived
      if (archived) view.unreadBadge = null
    })
    this.record.answer()
    this.record.tellSummary()
  }
  stopSubagent(id: string): void {
    if (!this.agent.session?.cancelSubagent(id)) throw new Error('This sub-agent has ended already.')
  }
  private cutTurn(why: 'stop' | 'steer'): void {
    // Between two turns, sub-agents may still be at work.
    if (!this.isWorking) return this.agent.cancel()
    const isNew = !this.work.cut
    if (isNew || why === 'stop') this.work.cut = why
    if (!isNew) return
    this.record.change(view => (view.status = 'cancelling'))
    this.folder.stopWaiting()
    this.agent.cancel()
  }

  /** Starts the agent before a prompt needs it. The thread shows why a start fails. */
  async prepareAgent(): Promise<void> {
    if (this.isWorking) return
    try {
      await this.agent.open()
      if (!this.isWorking) this.agent.closeWhenIdle()
    } catch (error) {
      // If a prompt was sent meanwhile, its turn shows the error.
      if (this.isWorking || error instanceof StartStopped) return
      const message = this.agent.describe(error)
      this.record.change(view => Object.assign(view, { status: 'error', error: message }))
    }
  }
  /**
   * Starts the agent when the person begins to write, because its MCP servers may take long. Not if that needs their trust or a new
   * worktree first. A failure is only shown once a prompt is sent.
   */
  async warmUp(): Promise<void> {
    const { cwd, projectRootPath, target } = this.view
    const lacksFolder = target === 'newWorktree' && cwd === projectRootPath
    if (this.isWorking || this.agent.isInUse || lacksFolder || (await findUntrusted(cwd))) return
    const session = await this.agent.open().catch(() => null)
    if (session && !this.isWorking) this.agent.closeWhenIdle()
  }
  private hear(told: AiSessionEvent): void {
    const event = withKnownChange(this.view, this.storeImages(told))
    if (event.kind === 'subagent') return this.subagents.note(event)
    if (event.kind === 'subagent-update') return this.subagents.hear(event.sessionId, event.event)
    if (event.kind === 'usage-update' && event.planWindows)
      this.host.noteLimits(this.agent.account, event.planWindows)
    if (event.kind === 'tool-complete') {
      const call = findCall(this.view, event.toolId)
      if (call) void this.background.noteCommand(call)
      this.background.noteEnd(event.toolId, event.success, event.exitCode)
    }
    this.steering.hear(event)
    recordTurnTimingEvent(this.view, event, Date.now())
    if (event.kind === 'pending-input-resolved') recordAnswer(this.record, event)
    this.record.change(view => {
      const before = view.configOptions
      reduceSessionEvent(view, event)
      if (view.configOptions !== before) this.followModes(view, before)
      dropReachedSettings(view)
      if (this.work.cut) view.status = 'cancelling'
      if (view.turns.at(-1)?.items.length) forgetAnswered(this.record)
    })
    if (event.kind === 'permission-request' && this.requests.judge(event)) return
    if (NOTIFYING.has(event.kind)) {
      // Brings an archived thread back to the list, because nobody would see that it asks something.
      if (this.view.archived)
        this.record.change(view => Object.assign(view, { archived: false, unreadBadge: 'question' }))
      this.notify(event)
    }
    this.steering.look()
    const isStepOver = event.kind === 'tool-complete' && this.agent.session?.isBetweenSteps
    if (isStepOver && !this.steering.isPossible) this.queue.steerAfterStep()
  }
  /**
   * Takes over a mode that the agent has changed itself: by its own command, such as "/plan" or "/allow-all", or because its plan was
   * approved. The thread would otherwise show another mode, and set the agent back to that with the next prompt.
   */
  private followModes(view: AiSessionView, before: readonly AgentConfigOption[]): void {
    const { level: chosen = null, mode: wanted } = this.agent.session?.options ?? {}
    if (!wanted) return
    const { configOptions: now } = view
    const plans = isPlanning(now)
    if (plans !== isPlanning(before) && plans !== (wanted === 'plan')) {
      this.turnMode = view.mode = plans ? 'plan' : 'agent'
      // If plan mode is one of the agent's permission modes, the person has chosen another one with their approval.
      const level = findPlanOption(now)
      if (!plans && level?.category === 'mode') view.permissionMode = String(level.currentValue)
    }
    const isFree = allowsAll(now)
    if (isFree !== allowsAll(before) && isFree !== isFullAccessModeValue(chosen))
      view.permissionMode = isFree ? 'fullAccess' : ASKS_FIRST
  }
  /** Writes images that an agent sends to files, so that the thread's record has to hold only their paths. */
  private storeImages(event: AiSessionEvent): AiSessionEvent {
    if (!('images' in event) || !event.images) return event
    try {
      const files = this.host.storeFiles(event.images)
      return { ...event, images: event.images.map((image, i) => ({ ...image, ...files[i] })) }
    } catch (error) {
      console.error('[ai] a picture could not be stored:', error)
      return { ...event, images: [] }
    }
  }
  /**
   * Sends an event to the page, for example for a notification. The thread's summary is sent before it, so that lists show the
   * new state.
   */
  notify(event: AiSessionEvent): void {
    // The page finds the thread by this key, so it has to be set even if the agent never started or has ended.
    this.record.change(view => (view.backendSessionId ??= this.agent.session?.id ?? view.threadId))
    this.record.answer()
    this.record.tellSummary()
    this.host.emitEvent(this.view.backendSessionId!, event)
  }

  async close(): Promise<void> {
    this.isClosing = true
    this.goal.pause()
    if (this.isWorking) {
      this.queue.hold(STOPPED)
      this.work.cut = 'stop'
    }
    void this.agent.close()
    await this.work.whenIdle()
    await this.folder.moving?.catch(() => {})
    this.isClosing = false
    this.record.answer()
    this.record.tellSummary()
  }
  /**
   * Ends the agent after its folder was moved, because it would continue to write at the old path, and create that folder again.
   */
  async leaveFolder(): Promise<void> {
    const wasAtWork = this.isWorking || this.agent.isServing
    await this.close()
    const error = `The project's folder was moved, so the agent was stopped. Your next prompt goes on in ${this.view.cwd}.`
    if (wasAtWork && !this.isWorking)
      this.record.change(view => Object.assign(view, { status: 'error', error }))
  }
  async clear(): Promise<void> {
    await this.close()
    const { provider, cwd, label, threadId, ...rest } = this.view
    const { configOptions, availableCommands, promptHistory, agent, link, origin, composer } = rest
    Object.assign(this.record.details, {
      firstPrompt: null,
      generatedTitle: null,
      lastTurnCompletedAtMs: null,
      stopped: undefined,
    })
    const fresh = createSessionView(createAiSession(provider, cwd, label, threadId, rest))
    // Prompts that were written after the person pressed "clear" belong to the new conversation.
    const queuedPrompts = rest.queuedPrompts.filter(({ dispatchError }) => !dispatchError)
    const kept = { configOptions, availableCommands, promptHistory, agent, link, origin, composer }
    this.record.restart({ ...fresh, ...kept, queuedPrompts })
    if (queuedPrompts.length) this.queue.continue()
  }

  /** Drops requests and errors of a thread whose work continues elsewhere. */
  withdraw(): void {
    const isAsking = hasPendingInput(this.view)
    if (this.isWorking || (!isAsking && this.view.status !== 'error')) return
    if (isAsking) {
      dropPendingInput(this.record)
      this.queue.hold(ENDED)
    }
    this.record.change(view => Object.assign(view, { status: 'ready', unreadBadge: null }))
    this.record.tellSummary()
  }
  async chooseTarget(place: ThreadPlace): Promise<void> {
    if (!this.isWorking) await this.folder.choose(place)
  }
  async changeSettings(update: AiSessionSettingsUpdate): Promise<void> {
    await this.settings.change(update, this.isWorking)
    await this.unprompted.restrain()
  }
}
