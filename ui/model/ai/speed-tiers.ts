/*
 * Finds the speed setting among an agent's options and presents it as a list of tiers, whether the
 * agent offers a selection or just a switch. Values are compared in the form that
 * `normalizeSpeedTier` gives them, where null means standard speed. A tier's `value` keeps the
 * agent's own spelling, because that is what gets sent back.
 */
import { type AgentConfigOption, listSelectOptions } from '@shared/ai/agent-options.ts'

export interface SpeedTier {
  /** Null for the standard one. */
  id: string | null
  name: string
  description: string | null
  /** What the agent is told. */
  value: string
}
export interface SpeedTierChoice {
  configId: string
  description: string | null
  current: string | null
  /** The agent knows only on and off. */
  boolean: boolean
  tiers: SpeedTier[]
}

const SPEED_OPTIONS = ['fast', 'fast-mode', 'service_tier', 'service-tier']
const STANDARD = ['', 'off', 'false', 'default', 'none', 'standard']
const FAST = ['on', 'true']

/**
 * Maps the many spellings to one id: "OFF" gives null, and both `true` and "on" give "fast". Other
 * names are trimmed but keep their case, so " Flex " gives "Flex".
 */
export function normalizeSpeedTier(value: unknown): string | null {
  const text = typeof value === 'string' || typeof value === 'boolean' ? String(value).trim() : ''
  const known = text.toLowerCase()
  if (STANDARD.includes(known)) return null
  return FAST.includes(known) ? 'fast' : text
}

export function getSpeedTierOptions(
  options: readonly AgentConfigOption[] | null | undefined,
): SpeedTierChoice | null {
  const option = options?.find(({ id }) => SPEED_OPTIONS.includes(id.toLowerCase()))
  if (!option) return null
  const { id: configId, currentValue } = option
  const description = option.description ?? null
  const current = normalizeSpeedTier(currentValue)
  if (!option.selectOptions) {
    // An option without selections is treated as a switch, but only if it has a current value.
    if (currentValue === undefined || currentValue === null) return null
    const tiers = [
      { id: null, name: 'Standard', description: null, value: 'false' },
      { id: 'fast', name: 'Fast', description, value: 'true' },
    ]
    return { configId, description, current, boolean: true, tiers }
  }
  const tiers = new Map<string | null, SpeedTier>()
  for (const { value, name, description: about } of listSelectOptions(option)) {
    const id = normalizeSpeedTier(value)
    const shown = id === null ? 'Standard' : id === 'fast' ? 'Fast' : name
    // The first spelling wins: if an agent lists both "default" and "standard", they share the id
    // null, and the tier keeps the value "default".
    if (!tiers.has(id)) tiers.set(id, { id, name: shown, description: about ?? null, value })
  }
  // Puts the standard tier first and leaves the others in the agent's order.
  const ordered = [...tiers.values()].toSorted((a, b) => Number(b.id === null) - Number(a.id === null))
  return { configId, description, current, boolean: false, tiers: ordered }
}

export function formatSpeedTierLabel(value: unknown): string {
  const id = normalizeSpeedTier(value)
  if (id === null) return 'Standard'
  // "extra_high" becomes "Extra high".
  return id === 'fast' ? 'Fast' : id.charAt(0).toUpperCase() + id.slice(1).replace(/[-_]+/g, ' ')
}
/** The tier after the chosen one, around the end. */
export function nextSpeedTier(
  value: unknown,
  choice: SpeedTierChoice | null | undefined,
): { next: string | null } | null {
  const tiers = choice?.tiers ?? []
  // With fewer than two tiers there is nothing to switch to. This null differs from `{ next: null
  // }`, which means going to the standard tier.
  if (tiers.length < 2) return null
  const at = tiers.findIndex(({ id }) => id === normalizeSpeedTier(value))
  // An unknown value has index -1 and so leads to the first tier. With two tiers, index 1 leads
  // back to 0.
  return { next: tiers[(at + 1) % tiers.length]!.id }
}
/**
 * False without a choice, but true for one with an empty list of tiers.
 */
export const hasOnlyStandardSpeed = (choice: SpeedTierChoice | null | undefined): boolean =>
  !!choice && choice.tiers.every(({ id }) => id === null)
