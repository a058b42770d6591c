import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

/**
 * Fills in the default agent and model where none is chosen. The default model belongs to the default agent, so another agent
 * without a chosen model uses its own default.
 */
export function withUsualAgent<
  T extends { agentId: string | null; model: string | null; speed?: string | null },
>(
  { defaultAiModel, defaultAiProvider, defaultAiSpeed }: Partial<AppSettings>,
  choice: T,
): T & { agentId: string } {
  const usual = defaultAiProvider || DEFAULT_AGENT_ID
  const agentId = choice.agentId || usual
  if (agentId !== usual || choice.model) return { ...choice, agentId }
  return { ...choice, agentId, model: defaultAiModel ?? null, speed: choice.speed ?? defaultAiSpeed ?? null }
}
