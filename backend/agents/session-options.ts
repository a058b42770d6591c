import type {
  NewSessionResponse,
  SessionConfigOption,
  SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk'
import { type AgentConfigOption, listSelectOptions } from '@shared/ai/agent-options.ts'
import { type FindPrice, loadPrices } from '../ai-usage/prices.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { AgentRefusal, type AgentWire } from './agent-connection.ts'
import { ASKS_BY_RULES, changesModeWithinTurn, findAskingMode } from './catalogue.ts'
import {
  type AgentSettings,
  findOptionChanges,
  findPlanOption,
  isPlanValue,
  MODE_OPTION_ID,
  MODEL_OPTION_ID,
  type SessionModels,
  toConfigOptions,
  withAskingMode,
  withPrices,
} from './config-options.ts'

export type SessionStart = NewSessionResponse & { models?: SessionModels | null }

const hasChoice = (option: AgentConfigOption, choice: string | undefined) =>
  option.category === 'mode' && listSelectOptions(option).some(({ value }) => value === choice)

export class SessionOptions {
  list: AgentConfigOption[] = []
  mode: AgentSettings['mode'] | undefined
  level: string | null = null
  /** True if a new permission mode already applies to the running turn. */
  changesWithinTurn = false
  private sessionId = ''
  private findPrice: FindPrice = () => null
  /** Permission mode in which the agent asks first. Undefined if Orvo knows none. */
  private asking: string | undefined
  /** Options that Orvo has changed, each with its value before and after. */
  private readonly ours = new Map<string, { before: string | boolean; value: string | boolean }>()
  /** The mode in which the agent was before it began to plan. */
  private beforePlan: string | null = null

  constructor(
    private readonly agent: { id: string; name: string },
    private readonly connection: AgentWire,
    private readonly tell: (options: AgentConfigOption[]) => void,
  ) {}

  /** Loads the prices of models. Called before a session begins, so that its first list of options has them. */
  async loadPrices(): Promise<void> {
    this.findPrice = await loadPrices(this.agent.id)
  }
  /**
   * Takes over the options of a session. If the session is continued, Orvo's changes are still in force. `known` tells them apart
   * from the agent's own choices. `programName` is the name that the agent's program has for itself.
   */
  begin(
    { sessionId, configOptions, modes, models }: SessionStart,
    known: readonly AgentConfigOption[] = [],
    programName?: string,
  ): void {
    this.asking = findAskingMode(programName)
    this.changesWithinTurn = changesModeWithinTurn(programName)
    this.sessionId = sessionId
    for (const { currentValue: value, defaultValue: before, id } of known)
      if (value !== undefined && before !== undefined) this.ours.set(id, { before, value })
    this.take(toConfigOptions(configOptions, modes, models))
  }
  /** Replaces the list of options. If the agent lists its modes and models separately, these stay. */
  replace(options: readonly SessionConfigOption[]): void {
    const list = toConfigOptions(options)
    const apart = this.list.filter(
      ({ id, category }) =>
        [MODE_OPTION_ID, MODEL_OPTION_ID].includes(id) && !list.some(known => known.category === category),
    )
    this.take([...list, ...apart])
  }
  /** Sets the mode that the agent has reported. Copilot also has its modes in an option, but reports that one's new value much later. */
  setMode(mode: string): void {
    const { id = MODE_OPTION_ID } = this.list.find(option => hasChoice(option, mode)) ?? {}
    this.set(id, mode)
  }
  private set(id: string, currentValue: string): void {
    this.take(this.list.map(option => (option.id === id ? { ...option, currentValue } : option)))
  }
  private take(options: AgentConfigOption[]): void {
    this.list = options.map(({ defaultValue: _, ...plain }) => {
      const option = withAskingMode(withPrices(plain, this.findPrice), this.asking)
      const own = this.ours.get(option.id)
      if (own?.value === option.currentValue) return { ...option, defaultValue: own.before }
      // The agent has changed the option itself, so it counts as the agent's own choice from now on.
      this.ours.delete(option.id)
      return option
    })
    const mode = findPlanOption(options)?.currentValue
    if (typeof mode === 'string' && !isPlanValue(mode)) this.beforePlan = mode
    this.tell(this.list)
  }

  /** True if the agent has no permission mode for asking, and asks as the configuration says with which it was started. */
  get asksByRules(): boolean {
    return this.asking === ASKS_BY_RULES
  }
  /** Throws if the agent has to ask the person first, but Orvo knows no way to make it do so. */
  requireAsking(permissionMode: string | null): void {
    const { asking, agent, list } = this
    const isKnown = this.asksByRules || list.some(option => hasChoice(option, asking))
    if (permissionMode !== ASKS_FIRST || isKnown) return
    throw new Error(
      `${agent.name} doesn’t work here, because you are to be asked before anything is changed, and Orvo knows no way to make this agent ask. Choose another agent.`,
    )
  }

  /**
   * Applies settings. Options that the agent doesn't have are left out. If `onRefusedLevel` is given, a refused permission mode
   * is no error: some agents grant full access only in trusted folders, and ask elsewhere. With `renewsLevel`, the permission
   * mode is sent even if it is the current one: answers such as "Allow all edits" change it, and the agent doesn't tell.
   */
  async apply(
    settings: AgentSettings,
    onRefusedLevel?: (error: AgentRefusal) => void,
    renewsLevel = false,
  ): Promise<void> {
    this.requireAsking(settings.permissionMode)
    this.mode = settings.mode
    this.level = settings.permissionMode
    const changes = findOptionChanges(this.list, settings, this.beforePlan)
    const level = this.list.find(({ category }) => category === 'mode')
    if (renewsLevel && level?.currentValue !== undefined && !changes.some(({ option }) => option === level))
      changes.push({ option: level, value: level.currentValue })
    for (const { option, value } of changes)
      try {
        await this.choose(option.id, value)
      } catch (error) {
        const isLevel = option.category === 'mode' && !isPlanValue(value)
        if (!isLevel || !onRefusedLevel || !(error instanceof AgentRefusal)) throw error
        // Although the new mode was refused, the agent has to leave plan mode.
        if (isPlanValue(option.currentValue)) {
          if (this.beforePlan === null || this.beforePlan === value) throw error
          await this.choose(option.id, this.beforePlan)
        }
        onRefusedLevel(error)
      }
  }
  async choose(configId: string, value: string | boolean): Promise<void> {
    const { sessionId, connection } = this
    const changed = this.list.find(({ id }) => id === configId)
    const before = changed?.defaultValue ?? changed?.currentValue
    const remember = () => {
      // Plan mode isn't remembered, because the option must never return to it.
      if (before !== undefined && before !== value && !isPlanValue(before))
        this.ours.set(configId, { before, value })
    }
    if (configId === MODE_OPTION_ID || configId === MODEL_OPTION_ID) {
      const [method, key] =
        configId === MODE_OPTION_ID ? ['session/set_mode', 'modeId'] : ['session/set_model', 'modelId']
      await connection.request(method, { sessionId, [key]: value })
      remember()
      return this.set(configId, String(value))
    }
    const { configOptions } = await connection.request<SetSessionConfigOptionResponse>(
      'session/set_config_option',
      { sessionId, configId, value, ...(typeof value === 'boolean' && { type: 'boolean' }) },
    )
    remember()
    this.replace(configOptions)
  }
}
