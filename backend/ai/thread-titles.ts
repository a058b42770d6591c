import type { CommandResult } from '@shared/contract/index.ts'
import { withoutEmphasis } from '@shared/markdown-emphasis.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { resolveAgent } from '../agents/resolve-agent.ts'

const MAX_PROMPT = 2000
const MAX_TITLE = 80
const TIMEOUT_MS = 60_000

export function prepareTitle(
  settings: Partial<AppSettings>,
  cwd: string,
  userPrompt: string,
): CommandResult<'prepare_ai_title_generation'> {
  const agentId = settings.aiTitleProvider
  if (!agentId || !userPrompt.trim()) return null
  try {
    resolveAgent(settings, agentId)
  } catch {
    return null
  }
  return {
    agentId,
    model: settings.aiTitleModel ?? null,
    cwd,
    label: 'Thread title',
    threadPrefix: 'title',
    prompt: `Title this task in three to six words:\n\n${userPrompt.slice(0, MAX_PROMPT)}`,
    timeoutMs: TIMEOUT_MS,
    purpose: 'Thread title generation',
    systemPrompt: 'Reply with the title only: no quotes, no full stop, no tools, no explanation.',
  }
}

/** Finds the thread's title in an agent's answer. Null if there is none. */
export function normalizeTitle(raw: unknown): string | null {
  if (typeof raw !== 'string') return null
  const line = raw.split('\n').find(text => text.trim()) ?? ''
  const title = withoutEmphasis(line.replace(/^\s*(#+\s*|title:\s*)/i, ''))
    .replace(/["“”]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/\.$/, '')
  return title.slice(0, MAX_TITLE).trim() || null
}
