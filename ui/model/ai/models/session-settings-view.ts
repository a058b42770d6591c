import { normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import { type AgentConfigOption, listSelectOptions } from '@shared/ai/agent-options.ts'
import { AI_EFFORT_LEVELS } from '@shared/ai-modes.ts'
import { modelSelectOptions } from './models.ts'
import { formatSpeedTierLabel, getSpeedTierOptions, hasOnlyStandardSpeed } from './speed-tiers.ts'

type ConfigOptions = readonly AgentConfigOption[]

export interface EffortOption {
  value: string
  label: string
  description: string
}
const thoughtLevel = (options: ConfigOptions) => options.find(({ category }) => category === 'thought_level')

/** The agent's own reasoning levels, or the usual ones if it names none. */
export function effortOptions(configOptions: ConfigOptions): EffortOption[] {
  const option = thoughtLevel(configOptions)
  const own = option?.selectOptions?.type === 'ungrouped' ? listSelectOptions(option) : []
  if (own.length) return own.map(({ description = '', name, value }) => ({ value, label: name, description }))
  return AI_EFFORT_LEVELS.map(({ description, label, value }) => ({ value, label, description }))
}
/** The chosen reasoning level, or else the agent's own; null for an agent that names none, or that hasn't been asked yet. */
export function effectiveEffort(effort: string | null, configOptions: ConfigOptions): string | null {
  return effort ?? (String(thoughtLevel(configOptions)?.currentValue ?? '') || null)
}
/** The reasoning level to store. The agent's default is stored as null, so that the thread follows when the default changes. */
export function effortOverride(value: string | null, configOptions: ConfigOptions): string | null {
  const { currentValue, defaultValue = currentValue } = thoughtLevel(configOptions) ?? {}
  return value === defaultValue ? null : value
}

const FASTER = 'Faster responses, uses more of your usage.'
const MOST_BOLTS = 3
export interface SpeedChoice {
  /** Null for the standard speed. */
  id: string | null
  key: string
  label: string
  bolts: number
  tooltip?: string
}
export interface SpeedChoices {
  configId: string
  choices: SpeedChoice[]
  selected: string | null
  /** The agent has a speed option, but only the standard speed for this account or model. */
  unavailable: boolean
  unavailableReason: string | null
}
/** The speeds that can be chosen; null if the agent has no speed option. */
export function speedChoices(configOptions: ConfigOptions, speed: string | null): SpeedChoices | null {
  const option = getSpeedTierOptions(configOptions)
  if (!option) return null
  const { configId, description, tiers } = option
  const unavailable = hasOnlyStandardSpeed(option)
  const tooltip = (text: string | null) => [text, FASTER].filter(Boolean).join(' ')
  const choices = tiers.map((tier, index): SpeedChoice => ({
    id: tier.id,
    key: tier.id ?? 'standard',
    label: tier.name,
    bolts: Math.min(index, MOST_BOLTS),
    ...(tier.id !== null && { tooltip: tooltip(tier.description) }),
  }))
  if (unavailable)
    choices.push({ id: 'fast', key: 'fast', label: 'Fast', bolts: 1, tooltip: tooltip(description) })
  return {
    configId,
    choices,
    selected: normalizeSpeedTier(speed),
    unavailable,
    unavailableReason: unavailable ? description : null,
  }
}

/** The name of the chosen speed; null for the standard speed. */
export function selectedSpeedLabel(configOptions: ConfigOptions, speed: string | null): string | null {
  const known = speedChoices(configOptions, speed)
  if (!known || known.unavailable || known.selected === null) return null
  return known.choices.find(({ id }) => id === known.selected)?.label ?? formatSpeedTierLabel(known.selected)
}
export function sessionChipLabel(
  agentName: string,
  model: string | null,
  configOptions: ConfigOptions | null | undefined,
): string {
  if (!model) return agentName
  return modelSelectOptions(configOptions).find(({ value }) => value === model)?.name ?? model
}
