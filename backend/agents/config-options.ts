import type {
  SessionConfigOption,
  SessionConfigSelectGroup,
  SessionConfigSelectOption,
  SessionModeState,
} from '@agentclientprotocol/sdk'
import {
  type AgentConfigOption,
  type AgentModelInfo,
  type AgentSelectOption,
  type AgentSelectOptions,
  findListedModel,
  listSelectOptions,
} from '@shared/ai/agent-options.ts'
import { ASKS_FIRST, isFullAccessModeValue } from '@shared/ai-modes.ts'
import { isSpeedOption, normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import { cleanModel, type FindPrice } from '../ai-usage/prices.ts'

/** Ids of the options for mode and model, if the agent doesn't list these as options itself. */
export const MODE_OPTION_ID = 'session-mode'
export const MODEL_OPTION_ID = 'session-model'

/** A mode or model, if the agent doesn't list these as options. */
type Choice = Pick<SessionConfigSelectOption, 'name' | 'description' | '_meta'> & { id: string }
export interface SessionModels {
  availableModels: (Omit<Choice, 'id'> & { modelId: string })[]
  currentModelId: string
}

/** Finds the size of the context in a model's name or description, such as "1M context" or "200k tokens". */
function contextSizeIn(text: string): number | undefined {
  const [, size, unit] = /\b(\d+(?:\.\d+)?) ?([km])\b[^.,;·]{0,20}(?:context|tokens)/i.exec(text) ?? []
  return size ? Math.round(Number(size) * (unit!.toLowerCase() === 'm' ? 1e6 : 1e3)) : undefined
}
/**
 * Reads what an agent tells about a model. Some name the price in the description, as in "$3/$15 per Mtok". Models that are
 * listed once for each level of reasoning have that level in their id.
 */
function modelInfoOf({ _meta, description, value }: SessionConfigSelectOption): AgentModelInfo {
  const { provider, reasoning } = _meta ?? {}
  const [, inputPrice, outputPrice] = /\$(\d[\d.]*)\/\$(\d[\d.]*) per M/.exec(description ?? '') ?? []
  return {
    ...(typeof provider === 'string' && { provider }),
    ...((reasoning === true || (cleanModel(value) !== value && !/none\]?$/.test(value))) && {
      reasoning: true,
    }),
    ...(inputPrice && { inputPrice: Number(inputPrice), outputPrice: Number(outputPrice) }),
  }
}
function toOption(option: SessionConfigSelectOption, category: string | null | undefined): AgentSelectOption {
  const { _meta, description, name, value } = option
  const words = `${value} ${name} ${description ?? ''}`
  const isModel = category === 'model'
  const told = typeof _meta?.contextLimit === 'number' ? _meta.contextLimit : undefined
  const maxContextTokens = isModel ? (told ?? contextSizeIn(words)) : undefined
  const modelInfo = isModel ? modelInfoOf(option) : {}
  const acceptsAll = category === 'mode' && /\b(bypass|yolo|full.?access)/i.test(words)
  return {
    value,
    name,
    ...(description && { description }),
    ...(maxContextTokens && { maxContextTokens }),
    ...(Object.keys(modelInfo).length && { modelInfo }),
    ...(acceptsAll && { autoAcceptPermissionMode: true }),
    ...(category === 'mode' && isPlanValue(value) && value !== 'plan' && { hiddenPermissionMode: true }),
  }
}
/** Some agents list a model a second time with this at the end of its name. That variant has a larger context. */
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

/** Makes an option out of the modes or models that an agent lists separately. */
function toExtraOption(
  id: string,
  category: 'mode' | 'model',
  currentValue: string,
  choices: Choice[],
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

const mapSelectOptions = (
  all: AgentSelectOptions,
  change: (choice: AgentSelectOption) => AgentSelectOption,
): AgentSelectOptions =>
  all.type === 'ungrouped'
    ? { ...all, options: all.options.map(change) }
    : { ...all, groups: all.groups.map(group => ({ ...group, options: group.options.map(change) })) }

/** Adds the prices of models for which the agent tells none. */
export function withPrices(option: AgentConfigOption, find: FindPrice): AgentConfigOption {
  const { category, selectOptions } = option
  if (category !== 'model' || !selectOptions) return option
  const price = (choice: AgentSelectOption): AgentSelectOption => {
    const listed = choice.modelInfo?.inputPrice === undefined && find(choice.value)
    return listed ? { ...choice, modelInfo: { ...choice.modelInfo, ...listed } } : choice
  }
  return { ...option, selectOptions: mapSelectOptions(selectOptions, price) }
}

export interface AgentSettings {
  model: string | null
  effort: string | null
  speed: string | null
  mode: 'agent' | 'plan'
  permissionMode: string | null
  extendedContext?: boolean
  /** Set for threads whose agent was asked only to read something, by a task or automation (first) or by another agent. */
  automatedReadOnly?: boolean
  origin?: unknown
}

export interface OptionChange {
  option: AgentConfigOption
  value: string | boolean
}

/** Tells if a value of an option stands for plan mode. Some agents use addresses that end in "#plan". */
export const isPlanValue = (value: unknown): boolean =>
  typeof value === 'string' && /(?:^|#)plan$/.test(value)

/** Finds the option that turns on plan mode. It is either the permission mode, or an option of its own. */
export const findPlanOption = (options: readonly AgentConfigOption[]): AgentConfigOption | undefined =>
  options.find(
    option =>
      (option.category === 'mode' || /collaboration/i.test(option.id)) &&
      listSelectOptions(option).some(({ value }) => isPlanValue(value)),
  )
export const isPlanning = (options: readonly AgentConfigOption[]): boolean =>
  isPlanValue(findPlanOption(options)?.currentValue)

/** Returns the id of the chosen model. If a larger context is wanted, returns the variant that has it, if there is one. */
function findModel(
  option: AgentConfigOption | undefined,
  { extendedContext, model: chosen }: AgentSettings,
): string | null {
  const model = findListedModel(option, chosen)?.value ?? chosen
  if (!option || !extendedContext) return model
  const large = `${model ?? option.defaultValue ?? option.currentValue}${LARGE}`
  return listSelectOptions(option).some(({ value }) => value === large) ? large : model
}

/** Returns the agent's own name for a speed. */
function findSpeed(option: AgentConfigOption | undefined, speed: string | null): string | null {
  if (speed === null) return null
  const own = listSelectOptions(option).find(({ value }) => normalizeSpeedTier(value) === speed)
  return own?.value ?? speed
}

const findLevelOption = (options: readonly AgentConfigOption[]): AgentConfigOption | undefined =>
  options.find(({ category }) => category === 'mode')
/** Tells if an agent offers a permission mode. Any mode counts as offered until the agent has listed its modes. */
export function isOffered(options: readonly AgentConfigOption[], mode: string): boolean {
  const choices = listSelectOptions(findLevelOption(options))
  return !choices.length || choices.some(({ value }) => value === mode)
}
/**
 * Marks the permission mode in which an agent asks first (`asking`). That also proves the other modes of this option to be
 * permission modes, so the page's list shows all of them but the one for planning.
 */
export function withAskingMode(option: AgentConfigOption, asking: string | undefined): AgentConfigOption {
  const { category, selectOptions } = option
  const isKnown = category === 'mode' && listSelectOptions(option).some(({ value }) => value === asking)
  if (!isKnown) return option
  return {
    ...option,
    selectOptions: mapSelectOptions(selectOptions!, choice => ({
      ...choice,
      hiddenPermissionMode: isPlanValue(choice.value),
      ...(choice.value === asking && { asksFirst: true }),
    })),
  }
}
/** Returns the agent's own name for the permission modes "ask first" and "full access". */
function findPermission(options: readonly AgentConfigOption[], mode: string | null): string | null {
  const choices = listSelectOptions(findLevelOption(options))
  if (choices.some(({ value }) => value === mode)) return mode
  if (mode === ASKS_FIRST) return choices.find(({ asksFirst }) => asksFirst)?.value ?? null
  if (!isFullAccessModeValue(mode)) return mode
  return choices.find(({ autoAcceptPermissionMode }) => autoAcceptPermissionMode)?.value ?? mode
}

/** Tells if the agent has a mode with full access. If not, Orvo gives full access by accepting all of its requests. */
export const offersFullAccess = (options: readonly AgentConfigOption[]): boolean =>
  options.some(
    option =>
      option.category === 'permissions' ||
      (option.category === 'mode' &&
        listSelectOptions(option).some(
          ({ autoAcceptPermissionMode, value }) => autoAcceptPermissionMode || isFullAccessModeValue(value),
        )),
  )

const CONSENT = { yes: /^(?:on|true|yes|all|allow|enabled)/i, no: /^(?:off|false|no|ask|disabled)/i }
/** Returns the value that turns full access on or off, if that is an option of its own. */
const findConsent = (option: AgentConfigOption | undefined, answer: keyof typeof CONSENT): string | null =>
  option?.selectOptions
    ? (listSelectOptions(option).find(({ value }) => CONSENT[answer].test(value))?.value ?? null)
    : String(answer === 'yes')

const findAllowAll = (options: readonly AgentConfigOption[]) =>
  options.find(({ category }) => category === 'permissions')
/** Tells if full access is an option of its own, and turned on. */
export const allowsAll = (options: readonly AgentConfigOption[]): boolean =>
  CONSENT.yes.test(String(findAllowAll(options)?.currentValue))

/**
 * Returns which options to change, so that a session gets the wanted settings. Null leaves a setting to the agent: an option that
 * Orvo has changed returns to its earlier value, and so does the mode after planning.
 */
export function findOptionChanges(
  options: readonly AgentConfigOption[],
  settings: AgentSettings,
  beforePlan: string | null = null,
): OptionChange[] {
  const planOption = findPlanOption(options)
  const permission = findLevelOption(options)
  const back =
    beforePlan ?? listSelectOptions(planOption).find(({ value }) => !isPlanValue(value))?.value ?? null
  const model = options.find(({ category }) => category === 'model')
  const speed = options.find(isSpeedOption)
  const allowAll = findAllowAll(options)
  // If planning is an option of its own, as in Codex, an agent carries out the approved plan within the same turn, and in the
  // permission mode in which that turn began. So the mode is that for the work, unless nobody will ask for work.
  const worksAfterPlan =
    planOption !== undefined && planOption !== permission && !settings.automatedReadOnly && !settings.origin
  const level = settings.mode === 'plan' && !worksAfterPlan ? ASKS_FIRST : settings.permissionMode
  const asks =
    level === ASKS_FIRST ||
    listSelectOptions(permission).some(({ asksFirst, value }) => asksFirst && value === level)
  const wanted = new Map<AgentConfigOption | undefined, string | null>([
    [model, findModel(model, settings)],
    [options.find(({ category }) => category === 'thought_level'), settings.effort],
    [speed, findSpeed(speed, settings.speed)],
    [permission, findPermission(options, level)],
    [
      allowAll,
      asks ? findConsent(allowAll, 'no') : isFullAccessModeValue(level) ? findConsent(allowAll, 'yes') : null,
    ],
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
