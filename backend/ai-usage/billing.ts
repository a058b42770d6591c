import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentAuthStatus } from '@shared/contract/agents.ts'
import type { AiUsageBilling } from '@shared/contract/ai-usage.ts'
import { AUTH_KIND } from '../agents/sign-in.ts'
import type { Documents } from '../storage/documents.ts'

const PLANS = /plan|subscription|oauth|chatgpt|claude_?ai/i
const KEYS = /api_?key/i
/** Who pays for an agent, as far as it told. */
export function billingOf(documents: Documents, agentId: string): AiUsageBilling {
  const statuses = documents.get<Record<string, AgentAuthStatus>>(AUTH_KIND, 'statuses')
  const kind = statuses?.[baseAgentId(agentId)]?.kind ?? ''
  if (KEYS.test(kind)) return 'apiKey'
  return PLANS.test(kind) ? 'plan' : 'unknown'
}
