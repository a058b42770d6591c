import { baseAgentId, DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import type { Skill } from '@shared/contract/agent-tools.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

export const describeSkills = (skills: readonly Skill[]): string =>
  skills.length
    ? [
        'You have these skills. Before you do what one is for, read its file:',
        ...skills.map(({ description, name, skillMdPath }) => `- ${name} (${skillMdPath}): ${description}`),
      ].join('\n')
    : ''

/**
 * Returns what the person wants every agent to know before its first prompt. The backend adds it, because tasks and automations
 * start agents without a page, and nobody watches these.
 */
export function listGeneralNotes(
  { aiSystemPrompt }: Partial<AppSettings>,
  agentId: string,
  skills: readonly Skill[],
): string[] {
  if (baseAgentId(agentId) === 'omp') return []
  return [aiSystemPrompt?.trim() ?? '', describeSkills(skills)].filter(Boolean)
}

/**
 * Returns the agent and model for some work. The default model belongs to the default agent: if another one is chosen without a
 * model, it uses its own.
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
