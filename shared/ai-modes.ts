export type AiMode = 'agent' | 'plan'
export type AiEffortLevel = 'low' | 'medium' | 'high' | 'max'

/** Which agent does something, and how; only what was chosen is present. */
export interface AgentSelection {
  agentId?: string
  model?: string
  effort?: AiEffortLevel
  speed?: string
}
