/*
 * Works out how much of a usage limit is left, how urgent that is, and which windows and agents to
 * show. Percentages are clamped in one place, `usagePercentUsed`, and the other functions build on
 * it.
 */
import { agentDisplayName, baseAgentId, parseAgentProfileId } from '@shared/agent-ids.ts'
import type { AiUsageProviderLimits, AiUsageWindow } from '@shared/contract/ai-usage.ts'
import { isAgentAvailable, type ListedAgent } from '../agents/agents.ts'

export interface AiUsageThresholds {
  low: number
  critical: number
}
type Used = Pick<AiUsageWindow, 'usedPercent'>

/**
 * A reported 130 percent counts as 100, so what is left can't fall below 0.
 */
const usagePercentUsed = ({ usedPercent }: Used): number => Math.min(100, Math.max(0, usedPercent))
export const usagePercentLeft = (window: Used): number => 100 - usagePercentUsed(window)
export const usagePercentShown = (window: Used, showUsed = false): number =>
  showUsed ? usagePercentUsed(window) : usagePercentLeft(window)
export const formatUsagePercent = (window: Used, showUsed = false): string =>
  `${Math.round(usagePercentShown(window, showUsed))}% ${showUsed ? 'used' : 'left'}`

export function usageLevel(
  percentLeft: number,
  { critical, low }: AiUsageThresholds = { low: 30, critical: 15 },
): 'ok' | 'low' | 'critical' {
  // Both bounds are exclusive: with the defaults, 15 left is 'low' and 30 left is 'ok'. Critical
  // is tested first, because such a value is usually below `low` too.
  if (percentLeft < critical) return 'critical'
  return percentLeft < low ? 'low' : 'ok'
}

/** The usage window that the bar shows: the chosen one, or the one with the least left. */
export function pickUsageBarWindow(
  { windows }: AiUsageProviderLimits,
  choice = 'auto',
): AiUsageWindow | null {
  // A choice that matches no window falls through to the tightest one. On a tie the earlier window
  // stays, and without windows the result is null.
  const chosen = windows.find(({ id }) => id === choice)
  return (
    chosen ??
    windows.reduce<AiUsageWindow | null>(
      (least, window) => (least && usagePercentLeft(least) <= usagePercentLeft(window) ? least : window),
      null,
    )
  )
}

const USUAL = ['claude-acp', 'codex-acp', 'omp']
const MAX_USUAL = 3
/** The agents whose limits are shown: those in the setting, or the usual ones. */
export function resolveTrackedUsageProviders(
  setting: readonly string[] | null,
  agents: readonly (ListedAgent & { id: string })[],
): string[] {
  const available = agents.filter(isAgentAvailable).map(({ id }) => id)
  const usual = available.filter(id => USUAL.includes(baseAgentId(id))).slice(0, MAX_USUAL)
  // Only null brings in the usual agents; an empty setting shows none. `MAX_USUAL` doesn't limit
  // the setting, whose order is kept while duplicates and unavailable agents drop out.
  return [...new Set(setting ?? usual)].filter(id => available.includes(id))
}

export interface AgentLook {
  name: string
  badge: string
}
export function getAgentNameAndBadge(
  id: string,
  agents: readonly (ListedAgent & { id: string })[],
): AgentLook {
  const { base, profile } = parseAgentProfileId(id)
  const baseName = agentDisplayName(base, agents)
  // The name of a listed profile already contains the agent's name, so it is shown alone.
  const listed = agents.find(agent => agent.id === id)?.name
  // Spreading the name splits it by code point, so an emoji at its start isn't cut in half. A
  // blank name gives '?'.
  return {
    name: listed ?? (profile ? `${baseName} · ${profile}` : baseName),
    badge: base === 'codex-acp' ? 'X' : ([...baseName.trim()][0]?.toUpperCase() ?? '?'),
  }
}
