import { type AgentConfigOption, listSelectOptions } from '@shared/ai/agent-options.ts'
import { isSpeedOption, normalizeSpeedTier, type TierValue } from '@shared/ai/speed-tier.ts'

export interface SpeedTier {
  /** Null for the standard speed. */
  id: string | null
  name: string
  description: string | null
  /** The option's value that the agent expects for this tier. */
  value: string
}
export interface SpeedTierChoice {
  configId: string
  description: string | null
  current: string | null
  /** The option is a boolean: standard or fast. */
  boolean: boolean
  tiers: SpeedTier[]
}

export function formatSpeedTierLabel(value: TierValue): string {
  const tier = normalizeSpeedTier(value)
  if (tier === null) return 'Standard'
  return tier.charAt(0).toUpperCase() + tier.slice(1).replace(/[-_]+/g, ' ')
}

/** Finds the agent's speed option and its tiers; null if there is none. */
export function getSpeedTierOptions(options: readonly AgentConfigOption[]): SpeedTierChoice | null {
  const option = options.find(isSpeedOption)
  if (!option) return null
  const { id: configId, currentValue, description = null } = option
  const choice = { configId, description, current: normalizeSpeedTier(currentValue) }
  if (!option.selectOptions) {
    if (currentValue === null || currentValue === undefined) return null
    const standard = { id: null, name: 'Standard', description: null, value: 'false' }
    const tiers = [standard, { id: 'fast', name: 'Fast', description, value: 'true' }]
    return { ...choice, boolean: true, tiers }
  }
  const tiers = new Map<string | null, SpeedTier>()
  for (const { value, name, description = null } of listSelectOptions(option)) {
    const id = normalizeSpeedTier(value)
    const label = id === null || id === 'fast' ? formatSpeedTierLabel(id) : name
    if (!tiers.has(id)) tiers.set(id, { id, name: label, description, value })
  }
  const ordered = [...tiers.values()].toSorted((a, b) => Number(b.id === null) - Number(a.id === null))
  return { ...choice, boolean: false, tiers: ordered }
}
/** The tier after `value`, cyclically; null when there are fewer than two. */
export function nextSpeedTier(
  value: TierValue,
  choice: SpeedTierChoice | null,
): { next: string | null } | null {
  if (!choice || choice.tiers.length < 2) return null
  const index = choice.tiers.findIndex(({ id }) => id === normalizeSpeedTier(value))
  return { next: choice.tiers[(index + 1) % choice.tiers.length]!.id }
}
export function hasOnlyStandardSpeed({ tiers }: SpeedTierChoice): boolean {
  return tiers.every(({ id }) => id === null)
}
