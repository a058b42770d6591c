import type { AiUsageBilling } from '@shared/contract/ai-usage.ts'
import { findSignIn } from '../agents/sign-in.ts'
import type { Documents } from '../storage/documents.ts'

const PLANS = /plan|subscription|oauth|chatgpt|claude_?ai/i
const KEYS = /api_?key/i
/** Finds out how an agent is paid for. That depends on how the person has signed in to it. */
export function billingOf(documents: Documents, agentId: string): AiUsageBilling {
  const kind = findSignIn(documents, agentId)?.kind ?? ''
  if (KEYS.test(kind)) return 'apiKey'
  return PLANS.test(kind) ? 'plan' : 'unknown'
}
