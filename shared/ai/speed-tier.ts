import type { AgentConfigOption } from './agent-options.ts'

export type TierValue = string | boolean | null | undefined

const SPEED_OPTIONS = ['fast', 'fast-mode', 'service_tier', 'service-tier']
const STANDARD = ['', 'off', 'false', 'default', 'none', 'standard']
const FAST = ['on', 'true', 'fast']

export function isSpeedOption({ id }: AgentConfigOption): boolean {
  return SPEED_OPTIONS.includes(id.toLowerCase())
}
/** Returns the same name for a speed that each agent names differently; null for the standard speed. */
export function normalizeSpeedTier(value: TierValue): string | null {
  const text = String(value ?? '').trim()
  if (STANDARD.includes(text.toLowerCase())) return null
  return FAST.includes(text.toLowerCase()) ? 'fast' : text
}
