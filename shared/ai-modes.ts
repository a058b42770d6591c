export const AI_MODES = [
  { value: 'agent', label: 'Agent', icon: 'lucide:bot' },
  { value: 'plan', label: 'Plan', icon: 'lucide:map' },
] as const
export type AiMode = (typeof AI_MODES)[number]['value']
export const DEFAULT_AI_MODE: AiMode = 'agent'

export const AI_EFFORT_LEVELS = [
  { value: 'low', label: 'Low', description: 'Quick, minimal overhead', icon: 'lucide:rocket' },
  { value: 'medium', label: 'Medium', description: 'Balanced approach', icon: 'lucide:zap' },
  { value: 'high', label: 'High', description: 'Comprehensive', icon: 'lucide:flame' },
  { value: 'max', label: 'Max', description: 'Deepest reasoning', icon: 'lucide:flame-kindling' },
] as const
export type AiEffortLevel = (typeof AI_EFFORT_LEVELS)[number]['value']
export const DEFAULT_AI_EFFORT: AiEffortLevel = 'high'

/** The agent and its options for some work. Contains only what was chosen. */
export interface AgentSelection {
  agentId?: string
  model?: string
  effort?: AiEffortLevel
  speed?: string
}

export function isAiEffortLevel(value: unknown): value is AiEffortLevel {
  return AI_EFFORT_LEVELS.some(level => level.value === value)
}
/** The next mode, starting over after the last. An unknown one leads to the first. */
export function nextAiMode(mode: string): AiMode {
  const index = AI_MODES.findIndex(({ value }) => value === mode)
  return AI_MODES[(index + 1) % AI_MODES.length]!.value
}

/**
 * Stands for the permission mode in which an agent asks the person before it changes anything. Each agent has its own name for that
 * mode, and some have none.
 */
export const ASKS_FIRST = 'asks-first'
/** Whether agents use this name for a mode in which they never ask for permission. */
export function isFullAccessModeValue(value: string | null | undefined): boolean {
  return value === 'bypassPermissions' || value === 'full-access' || value === 'fullAccess'
}
