import type {
  SessionConfigOption,
  SessionConfigSelectGroup,
  SessionConfigSelectOption,
  SessionModeState,
} from '@agentclientprotocol/sdk'
import {
  type AgentConfigOption,
  type AgentSelectOption,
  type AgentSelectOptions,
  listSelectOptions,
} from '@shared/ai/agent-options.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import { isSpeedOption, normalizeSpeedTier } from '@shared/ai/speed-tier.ts'

/** Some agents list their modes and models apart from the options; they get options of these ids. */
export const MODE_OPTION_ID = 'session-mode'
export const MODEL_OPTION_ID = 'session-model'

export interface SessionModels {
  availableModels: { modelId: string; name: string; description?: string | null }[]
  currentModelId: string
}

/** A context size as agents write it into a model's name or description: "1M context", "200k tokens". */
function contextSizeIn(text: string): number | undefined {
  const [, size, unit] = /\b(\d+(?:\.\d+)?) ?([km])\b[^.,;·]{0,20}(?:context|tokens)/i.exec(text) ?? []
  return size ? Math.round(Number(size) * (unit!.toLowerCase() === 'm' ? 1e6 : 1e3)) : undefined
}
function toOption(
  { value, name, description }: SessionConfigSelectOption,
  category: string | null | undefined,
): AgentSelectOption {
  const words = `${value} ${name} ${description ?? ''}`
  const maxContextTokens = category === 'model' ? contextSizeIn(words) : undefined
  const acceptsAll = category === 'mode' && /\b(bypass|yolo|full.?access)/i.test(words)
  return {
    value,
    name,
    ...(description && { description }),
    ...(maxContextTokens && { maxContextTokens }),
    ...(acceptsAll && { autoAcceptPermissionMode: true }),
    ...(category === 'mode' && isPlanValue(value) && value !== 'plan' && { hiddenPermissionMode: true }),
  }
}
/** Some agents list a model a second time for its larger memory: "name" and "name[1m]". */
const LARGE = '[1m]'
function markExtendable(options: AgentSelectOption[]): AgentSelectOption[] {
  const values = new Set(options.map(({ value }) => value))
  return options.map(option =>
    values.has(option.value + LARGE) ? { ...option, supportsExtendedContext: true } : option,
  )
}
function toSelectOptions(
  options: SessionConfigSelectOption[] | SessionConfigSelectGroup[],
  category: string | null | undefined,
): AgentSelectOptions {
  const toOptions = (list: SessionConfigSelectOption[]) =>
    markExtendable(list.map(option => toOption(option, category)))
  if (options[0] && 'group' in options[0])
    return {
      type: 'grouped',
      groups: (options as SessionConfigSelectGroup[]).map(group => ({
        name: group.name,
        options: toOptions(group.options),
      })),
    }
  return { type: 'ungrouped', options: toOptions(options as SessionConfigSelectOption[]) }
}

/** A choice that the agent lists apart, as an option among the others. */
function toExtraOption(
  id: string,
  category: 'mode' | 'model',
  currentValue: string,
  choices: { id: string; name: string; description?: string | null }[],
): AgentConfigOption {
  const options = markExtendable(choices.map(choice => toOption({ ...choice, value: choice.id }, category)))
  const name = category === 'mode' ? 'Mode' : 'Model'
  return { id, name, category, currentValue, selectOptions: { type: 'ungrouped', options } }
}

export function toConfigOptions(
  options: readonly SessionConfigOption[] | null | undefined,
  modes?: SessionModeState | null,
  models?: SessionModels | null,
): AgentConfigOption[] {
  const list = (options ?? []).map((option): AgentConfigOption => ({
    id: option.id,
    name: option.name,
    ...(option.description && { description: option.description }),
    category: option.category ?? null,
    currentValue: option.currentValue,
    ...(option.type === 'select' && { selectOptions: toSelectOptions(option.options, option.category) }),
  }))
  const lacks = (wanted: string) => !list.some(({ category }) => category === wanted)
  const extra: AgentConfigOption[] = []
  if (models?.availableModels?.length && lacks('model')) {
    const choices = models.availableModels.map(({ modelId, ...rest }) => ({ id: modelId, ...rest }))
    extra.push(toExtraOption(MODEL_OPTION_ID, 'model', models.currentModelId, choices))
  }
  if (modes?.availableModes?.length && lacks('mode'))
    extra.push(toExtraOption(MODE_OPTION_ID, 'mode', modes.currentModeId, modes.availableModes))
  return [...list, ...extra]
}

export interface AgentSettings {
  model: string | null
  effort: string | null
  speed: string | null
  mode: 'agent' | 'plan'
  permissionMode: string | null
  extendedContext?: boolean
}

export interface OptionChange {
  option: AgentConfigOption
  value: string | boolean
}

/** Some agents name their modes by addresses that end in the word. */
export const isPlanValue = (value: unknown): boolean =>
  typeof value === 'string' && /(?:^|#)plan$/.test(value)

/** The option with which an agent is switched to planning: a permission mode, or a choice of its own. */
export const findPlanOption = (options: readonly AgentConfigOption[]): AgentConfigOption | undefined =>
  options.find(
    option =>
      (option.category === 'mode' || /collaboration/i.test(option.id)) &&
      listSelectOptions(option).some(({ value }) => isPlanValue(value)),
  )
export const isPlanning = (options: readonly AgentConfigOption[]): boolean =>
  isPlanValue(findPlanOption(options)?.currentValue)

/** The model that was chosen, or its twin with the larger memory where one is wanted and there. */
function findModel(
  option: AgentConfigOption | undefined,
  { extendedContext, model }: AgentSettings,
): string | null {
  if (!option || !extendedContext) return model
  const large = `${model ?? option.defaultValue ?? option.currentValue}${LARGE}`
  return listSelectOptions(option).some(({ value }) => value === large) ? large : model
}

/** In the agent's own word. */
function findSpeed(option: AgentConfigOption | undefined, speed: string | null): string | null {
  if (speed === null) return null
  const own = listSelectOptions(option).find(({ value }) => normalizeSpeedTier(value) === speed)
  return own?.value ?? speed
}

/** Every agent has words of its own for asking first, and for doing everything without asking. */
function findPermission(option: AgentConfigOption | undefined, mode: string | null): string | null {
  const choices = listSelectOptions(option)
  if (choices.some(({ value }) => value === mode)) return mode
  // Some agents ask only where they could otherwise just read.
  if (mode === 'default') return choices.find(({ value }) => /read-?only$/i.test(value))?.value ?? mode
  if (!isFullAccessModeValue(mode)) return mode
  return choices.find(({ autoAcceptPermissionMode }) => autoAcceptPermissionMode)?.value ?? mode
}

/** Some agents have no word for it: then whoever grants it has to answer their requests. */
export const offersFullAccess = (options: readonly AgentConfigOption[]): boolean =>
  options.some(
    option =>
      option.category === 'permissions' ||
      (option.category === 'mode' &&
        listSelectOptions(option).some(
          ({ autoAcceptPermissionMode, value }) => autoAcceptPermissionMode || isFullAccessModeValue(value),
        )),
  )

/** Some agents let everything run by a switch of its own. */
const findConsent = (option: AgentConfigOption | undefined): string | null =>
  option?.selectOptions
    ? (listSelectOptions(option).find(({ value }) => /^(?:on|true|yes|all|allow|enabled)/i.test(value))
        ?.value ?? null)
    : 'true'

/**
 * The options to change, and to what, so that a session works as the person chose. Null leaves it to the agent: what we
 * changed goes back to what the agent had before, also when it was switched to planning.
 */
export function findOptionChanges(
  options: readonly AgentConfigOption[],
  settings: AgentSettings,
  beforePlan: string | null = null,
): OptionChange[] {
  const planOption = findPlanOption(options)
  const permission = options.find(({ category }) => category === 'mode')
  const back =
    beforePlan ?? listSelectOptions(planOption).find(({ value }) => !isPlanValue(value))?.value ?? null
  const model = options.find(({ category }) => category === 'model')
  const speed = options.find(isSpeedOption)
  const allowAll = options.find(({ category }) => category === 'permissions')
  // What the person lets an agent do is for its work; while it plans, it asks.
  const level = settings.mode === 'plan' ? null : settings.permissionMode
  const wanted = new Map<AgentConfigOption | undefined, string | null>([
    [model, findModel(model, settings)],
    [options.find(({ category }) => category === 'thought_level'), settings.effort],
    [speed, findSpeed(speed, settings.speed)],
    [permission, findPermission(permission, level)],
    [allowAll, isFullAccessModeValue(level) ? findConsent(allowAll) : null],
  ])
  const plan = listSelectOptions(planOption).find(({ value }) => isPlanValue(value))?.value
  if (settings.mode === 'plan') wanted.set(planOption, plan ?? null)
  else if (planOption && isPlanValue(planOption.currentValue))
    wanted.set(planOption, wanted.get(planOption) ?? planOption.defaultValue?.toString() ?? back)
  return [...wanted].flatMap(([option, chosen]): OptionChange[] => {
    const value = chosen ?? option?.defaultValue?.toString() ?? null
    if (!option || value === null || String(option.currentValue) === value) return []
    if (!option.selectOptions) return [{ option, value: !['false', 'off', 'standard'].includes(value) }]
    return listSelectOptions(option).some(known => known.value === value) ? [{ option, value }] : []
  })
}
