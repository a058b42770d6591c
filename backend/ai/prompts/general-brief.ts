import { baseAgentId } from '@shared/agent-ids.ts'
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
 * Returns the person's general instructions and the skills, which every agent gets with its first prompt. The backend adds them,
 * and not the page, because tasks and automations also start agents while no page is open.
 */
export function listGeneralNotes(
  { aiSystemPrompt }: Partial<AppSettings>,
  agentId: string,
  skills: readonly Skill[],
): string[] {
  if (baseAgentId(agentId) === 'omp') return []
  return [aiSystemPrompt?.trim() ?? '', describeSkills(skills)].filter(Boolean)
}
