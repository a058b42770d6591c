import type { Command } from './define.ts'

/** How an agent's turns are paid. */
export type AiUsageBilling = 'plan' | 'apiKey' | 'unknown'
export interface AiUsageWindow {
  /** "budget:weekly" for the limit across all agents. */
  id: string
  label: string
  kind: 'budget' | 'plan'
  usedPercent: number
  resetsAtMs: number | null
}
/** Whether the limits of an agent's subscription are known. Agents report them with their answers. */
export interface AiUsageSourceState {
  kind: 'ok' | 'signedOut' | 'unsupported'
}
export interface AiUsageProviderLimits {
  providerId: string
  windows: AiUsageWindow[]
  billing: AiUsageBilling
  planLabel?: string
  sourceState: AiUsageSourceState
  /** The values may be out of date. */
  stale: boolean
  fetchedAtMs?: number
}
export interface AiUsageLimits {
  providers: AiUsageProviderLimits[]
  refreshing: boolean
}

export interface AiUsageTotals {
  turns: number
  inputTokens: number
  outputTokens: number
  /** Null if unknown. */
  costUsd: number | null
  /** The part covered by a plan, at the prices per token. */
  estimatedUsd: number
}
export interface AiUsageToday {
  byProvider: [providerId: string, totals: AiUsageTotals][]
}

export interface AiUsageQuery {
  fromMs: number
  /** Exclusive. */
  toMs: number
  /** Positive east of Greenwich. Determines where days begin. */
  utcOffsetMinutes: number
  projectRoot?: string
  providerId?: string
}
export interface AiUsageReportTotals {
  billedUsd: number | null
  estimatedUsd: number
  inputTokens: number
  outputTokens: number
  turns: number
}
export interface AiUsageDay {
  dayStartMs: number
  byProvider: [providerId: string, costUsd: number | null][]
}
export interface AiUsageProjectRow {
  /** Missing for usage outside all projects. */
  projectRoot?: string
  totals: AiUsageTotals
}
export interface AiUsageModelRow {
  providerId: string
  model: string | null
  modelName: string | null
  speed?: string
  billing: AiUsageBilling
  totals: AiUsageTotals
}
export interface AiUsageThreadRow {
  threadId: string
  title: string
  projectRoot?: string
  providerId: string
  lastTurnMs: number
  totals: AiUsageTotals
}
export interface AiUsageReport {
  totals: AiUsageReportTotals
  /** Only days with usage. */
  days: AiUsageDay[]
  /** Largest first. */
  byProject: AiUsageProjectRow[]
  byModel: AiUsageModelRow[]
  byThread: AiUsageThreadRow[]
  threadCount: number
}

export interface AiUsageCommands {
  get_ai_usage_limits: Command<null, AiUsageLimits>
  get_ai_usage_today: Command<null, AiUsageToday>
  refresh_ai_usage_limits: Command<{ providerId: string | null }, null>
  get_ai_usage_report: Command<{ query: AiUsageQuery }, AiUsageReport>
}

export interface AiUsageEvents {
  'ai-usage:limits': AiUsageLimits
  'ai-usage:today': AiUsageToday
}
