import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AgentToolPolicy } from '@shared/agents/agent-definition.ts'
import { type AgentConfigOption, type AvailableCommand, listSelectOptions } from '@shared/ai/agent-options.ts'
import type { AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionSettingsUpdate, AiSessionSpec } from '@shared/ai/session-spec.ts'
import { homeFolder } from '@system/places.ts'
import { describeAgentFailure } from '../agents/agent-failure.ts'
import { AgentSession } from '../agents/agent-session.ts'
import type { TurnEnd } from '../agents/agent-turns.ts'
import { toolsThatAreOff } from '../agents/definitions/tool-rules.ts'
import { rulesForOpenCode } from '../agents/definitions/opencode-rules.ts'
import { requireInRepository } from '../resolve-inside.ts'
import { requireBudget } from '../ai-usage/budgets.ts'
import { whenAnswering } from '../answering-folders.ts'
import { findUntrusted, requireTrustedFiles } from '../git/trust.ts'
import { Interests } from '../clients.ts'
import { buildPrompt, isCommand } from './prompts/build-prompt.ts'
import { withEnvironment } from './thread-agent.ts'
import type { ThreadHost } from './thread.ts'

const WARM_MS = 10 * 60_000

const FRAME_MS = 16

/** Rules for sessions that only generate text and belong to no project: they may use no tools. */
const NO_TOOLS: AgentToolPolicy = {
  read: 'off',
  edit: 'off',
  execute: 'off',
  web: 'off',
  executeAllow: [],
  app: {},
  mcp: {},
  agents: {},
}
const hasNoTools = ({ cwd, purpose }: AiSessionSpec) => purpose === 'ephemeral' && cwd === homeFolder()

/** A commit message, or a look at the agent's options, needs no files. So nobody has to trust those of a fork for it. */
const needsFiles = ({ purpose }: AiSessionSpec) => purpose !== 'ephemeral' && purpose !== 'probe'

type Delta = { kind: 'text-delta' | 'reasoning-delta'; text: string }

interface PageSession {
  id: string
  spec: AiSessionSpec
  agent?: AgentSession
  working?: Promise<void>
  isBriefed: boolean
  configOptions: AgentConfigOption[]
  commands: AvailableCommand[]
  collected?: string
  /** Cost of the session so far, as the agent reports it, and how much of that is recorded already. */
  costUsd: number
  notedUsd: number
  /** Text that waits to be sent to the page with the next frame. */
  held?: Delta
}

/**
 * Sessions that belong to no thread, for example to write a commit message. The page keeps their transcript itself, or only wants
 * a single answer.
 */
export class PageSessions {
  private readonly sessions = new Map<string, PageSession>()
  private readonly warm = new Map<string, WarmSession>()
  /** For each page, the sessions whose events it wants. */
  readonly heard = new Interests()

  constructor(private readonly host: ThreadHost) {}

  has(id: string): boolean {
    return this.sessions.has(id)
  }
  private get(id: string): PageSession {
    const session = this.sessions.get(id)
    if (!session) throw new Error('This AI session has ended. Start it again.')
    return session
  }

  private withAccount(spec: AiSessionSpec): AiSessionSpec {
    return { ...spec, agentId: this.host.accountIn(spec.agentId, spec.projectRootPath ?? spec.cwd) }
  }
  create(spec: AiSessionSpec): string {
    const id = randomUUID()
    this.sessions.set(id, {
      id,
      spec: this.withAccount(spec),
      isBriefed: false,
      configOptions: [],
      commands: [],
      costUsd: 0,
      notedUsd: 0,
    })
    return id
  }
  async init(id: string): Promise<void> {
    const session = this.get(id)
    if (session.agent?.isOpen) return
    const { agentId, projectRootPath, purpose } = session.spec
    const isApart = !needsFiles(session.spec) && (await findUntrusted(session.spec.cwd)) !== null
    const cwd = isApart ? homeFolder() : session.spec.cwd
    const isBound = hasNoTools({ ...session.spec, cwd })
    const plain = this.host.launch(agentId)
    const launch = isBound ? withEnvironment(plain, rulesForOpenCode(NO_TOOLS, [], null)) : plain
    const off = isBound ? toolsThatAreOff(NO_TOOLS) : undefined
    const mcpServers = purpose === 'ephemeral' ? [] : await this.host.mcpServers(projectRootPath ?? cwd)
    await whenAnswering(cwd)
    try {
      session.agent = await AgentSession.open(
        launch,
        { cwd, mcpServers, settings: settingsOf(session.spec), resume: null, off },
        { event: event => this.hear(session, event) },
      )
    } catch (error) {
      throw new Error(describeAgentFailure(launch, error), { cause: error })
    }
    Object.assign(session, { isBriefed: false, costUsd: 0, notedUsd: 0 })
    if (!this.sessions.has(id)) void session.agent.close()
  }
  async close(id: string): Promise<void> {
    const session = this.sessions.get(id)
    this.sessions.delete(id)
    await session?.agent?.close()
  }
  async closeAll(): Promise<void> {
    await Promise.all([...this.sessions.keys()].map(id => this.close(id)))
  }

  private hear(session: PageSession, event: AiSessionEvent): void {
    if (event.kind === 'config-options-update') session.configOptions = event.configOptions
    if (event.kind === 'usage-update') session.costUsd = event.costUsd ?? session.costUsd
    if (event.kind === 'available-commands-update') session.commands = event.availableCommands
    if (event.kind === 'text-complete' && session.collected !== undefined) session.collected += event.text
    // Cancels questions in sessions that only give a single answer, because no page shows them and the agent would wait forever.
    if (
      session.spec.purpose === 'ephemeral' &&
      'requestId' in event &&
      event.kind !== 'pending-input-resolved'
    )
      setImmediate(() =>
        session.agent?.answerPending(event.requestId, { action: 'cancel', answers: {}, by: 'turn' }),
      )
    if (this.heard.has(session.id)) this.emit(session, event)
  }
  /** Sends an event to the page. Agents send text in parts of words, so it is collected and sent once a frame. */
  private emit(session: PageSession, event: AiSessionEvent): void {
    const isDelta = event.kind === 'text-delta' || event.kind === 'reasoning-delta'
    if (isDelta && session.held?.kind === event.kind) {
      session.held.text += event.text
      return
    }
    this.release(session)
    if (!isDelta) return this.host.emitEvent(session.id, event, this.heard.clientsOf(session.id))
    session.held = { ...(event as Delta) }
    setTimeout(() => this.release(session), FRAME_MS)
  }
  private release(session: PageSession): void {
    const { held } = session
    session.held = undefined
    if (held) this.host.emitEvent(session.id, held, this.heard.clientsOf(session.id))
  }

  private async ask(
    session: PageSession,
    text: string,
    attachments: readonly AttachmentPayload[],
  ): Promise<TurnEnd> {
    const { agentId, cwd, systemPrompt } = session.spec
    await whenAnswering(cwd)
    requireInRepository(cwd)
    // Whether the person trusts the files is checked for a running agent, too: a fork's branch may have been checked out since.
    if (needsFiles(session.spec)) await requireTrustedFiles(cwd)
    if (!session.agent?.isOpen) await this.init(session.id)
    const general = this.host.listGeneralNotes?.(agentId, null) ?? []
    const notes = session.isBriefed ? [] : [...general, ...(systemPrompt ? [systemPrompt] : [])]
    const mode = session.spec.mode ?? 'agent'
    const calls = isCommand(text, session.commands)
    const parts = { text, isCommand: calls, attachments, contexts: [], mode, notes, history: [] }
    const blocks = await buildPrompt(session.agent!, parts)
    session.isBriefed ||= !calls
    const end = await session.agent!.prompt(blocks, session.spec.maxTurns)
    this.note(session, end)
    return end
  }
  private requireBudget({ agentId }: AiSessionSpec, isAgreed?: boolean): void {
    requireBudget(this.host.findSpentBudget(agentId), isAgreed)
  }
  /** Records what a turn has cost. It counts towards the budgets, although no thread shows it. */
  private note(session: PageSession, { usage }: TurnEnd): void {
    const { configOptions, costUsd, notedUsd, spec } = session
    const option = configOptions.find(({ category }) => category === 'model')
    const value = option?.currentValue
    const model = typeof value === 'string' ? value : (spec.model ?? null)
    const modelName = listSelectOptions(option).find(known => known.value === value)?.name ?? null
    session.notedUsd = costUsd
    void this.host.noteAnswer({ spec, model, modelName, usage, toldUsd: Math.max(0, costUsd - notedUsd) })
  }
  /** Sends a prompt, and returns before the agent answers. The answer is sent as events. */
  send(
    id: string,
    text: string,
    attachments: readonly AttachmentPayload[],
    mode: string,
    isAgreed?: boolean,
  ): void {
    const session = this.get(id)
    if (session.working) throw new Error('The agent is still working on the last prompt.')
    this.requireBudget(session.spec, isAgreed)
    session.spec.mode = mode === 'plan' ? 'plan' : 'agent'
    session.working = this.ask(session, text, this.host.storeFiles(attachments))
      .then(
        ({ reason, usage }) => {
          const { inputTokens = 0, outputTokens = 0 } = usage ?? {}
          this.hear(session, { kind: 'turn-complete', inputTokens, outputTokens, costUsd: 0 })
          this.hear(session, { kind: 'done', reason })
        },
        (error: unknown) => {
          const message = describeAgentFailure(this.host.launch(session.spec.agentId), error)
          this.hear(session, { kind: 'error', message })
        },
      )
      .finally(() => (session.working = undefined))
  }
  async stop(id: string): Promise<void> {
    const session = this.get(id)
    session.agent?.cancel()
    await session.working
  }
  answer(id: string, requestId: string, answer: Parameters<AgentSession['answerPending']>[1]): void {
    if (!this.get(id).agent?.answerPending(requestId, answer)) throw new Error('This was answered already.')
  }

  configOptions = (id: string): AgentConfigOption[] => this.get(id).configOptions
  commands = (id: string): AvailableCommand[] => this.get(id).commands
  async setOption(id: string, configId: string, value: string | boolean): Promise<void> {
    await this.get(id).agent?.options.choose(configId, value)
  }
  async updateSpec(id: string, update: AiSessionSettingsUpdate): Promise<void> {
    const session = this.get(id)
    Object.assign(session.spec, update)
    await session.agent?.options.apply(settingsOf(session.spec))
  }

  /** Sends a prompt and waits for the whole answer. */
  async collect(
    id: string,
    { budgetOverride, prompt, responseSchema: schema, signal, timeoutMs }: Question,
  ): Promise<string> {
    const session = this.get(id)
    this.requireBudget(session.spec, budgetOverride)
    session.collected = ''
    const text = schema
      ? `${prompt}\n\nAnswer only with JSON that fits this schema:\n${JSON.stringify(schema)}`
      : prompt
    const timer = new AbortController()
    const ended = AbortSignal.any([timer.signal, ...(signal ? [signal] : [])])
    const late = sleep(timeoutMs, 'late' as const, { signal: ended, ref: false })
    try {
      const end = await Promise.race([this.ask(session, text, []), late])
      if (end === 'late') {
        session.agent?.cancel()
        throw new Error(`The agent did not answer within ${Math.round(timeoutMs / 1000)} seconds. Try again.`)
      }
      const answer = session.collected.trim()
      return schema ? answer.replace(/^```\w*\n([\s\S]*)\n```$/, '$1') : answer
    } catch (error) {
      throw new Error(describeAgentFailure(this.host.launch(session.spec.agentId), error), { cause: error })
    } finally {
      late.catch(() => {})
      timer.abort()
      session.collected = undefined
    }
  }

  prewarm(key: string, request: AiSessionSpec): void {
    const spec = this.withAccount(request)
    const purpose = warmPurpose(spec)
    const known = this.warm.get(key)
    if (known?.purpose === purpose) return
    known?.forget()
    const id = this.create(spec)
    const ready = this.init(id).then(() => id)
    const forget = () => {
      clearTimeout(timer)
      if (this.warm.get(key)?.ready === ready) this.warm.delete(key)
      void this.close(id)
    }
    const timer = setTimeout(forget, WARM_MS).unref()
    ready.catch(forget)
    this.warm.set(key, { purpose, ready, timer, forget })
  }
  async runOnce(key: string, request: AiSessionSpec, question: Question): Promise<string> {
    const spec = this.withAccount(request)
    // Checks the budget before it takes the session that was started in advance. While the person is asked about the budget, that
    // session stays ready.
    this.requireBudget(spec, question.budgetOverride)
    // The session that was started in advance can only be used for the same agent, model and folder.
    const kept = this.warm.get(key)
    const warm = kept?.purpose === warmPurpose(spec) ? kept : undefined
    if (!warm) kept?.forget()
    this.warm.delete(key)
    clearTimeout(warm?.timer)
    const id = (await warm?.ready.catch(() => undefined)) ?? this.create(spec)
    try {
      return await this.collect(id, question)
    } finally {
      void this.close(id)
    }
  }
}

interface Question {
  prompt: string
  timeoutMs: number
  /** When it is aborted, the answer is no longer awaited. */
  signal?: AbortSignal
  responseSchema?: unknown
  /** Set when the person agreed to exceed the budget. */
  budgetOverride?: true
}
interface WarmSession {
  purpose: string
  ready: Promise<string>
  timer: NodeJS.Timeout
  forget: () => void
}
const warmPurpose = ({ agentId, model, cwd, systemPrompt }: AiSessionSpec) =>
  JSON.stringify([agentId, model, cwd, systemPrompt])

const settingsOf = ({ extendedContext, model, effort, speed, mode, permissionMode }: AiSessionSpec) => ({
  extendedContext: extendedContext ?? false,
  model: model ?? null,
  effort: effort ?? null,
  speed: speed ?? null,
  mode: mode ?? ('agent' as const),
  permissionMode: permissionMode === 'agent-default' ? null : (permissionMode ?? null),
})
