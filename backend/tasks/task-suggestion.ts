/*
 * Builds the request by which an agent proposes a title and a size for a task's text, and turns
 * the agent's raw answer into values that can be used. Both halves take the sizes from the
 * settings, so an id that the prompt offers is accepted in the answer as long as the settings stay
 * the same. Neither half runs the agent or stores anything.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { CommandResult } from '@shared/contract/index.ts'
import { taskSizesFromSettings } from '@shared/task-sizes.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { resolveAgent } from '../agents/resolve-agent.ts'

const MAX_BODY = 8000
const MAX_TITLE = 120
const TIMEOUT_MS = 60_000
const SHAPES: Record<string, string> = {
  singleThread: 'a small change that one agent does at once',
  threadPerStep: 'a change that is worth a plan and a review of its own',
  workstreams: 'several parts that belong together',
  slices: 'too large for one piece of work',
}

/** Prepares the question by which an agent suggests a task's title and size. Null if there is no agent to ask. */
export function prepareTaskSuggestion(
  settings: Partial<AppSettings>,
  cwd: string,
  body: string,
): CommandResult<'prepare_task_suggestion'> {
  const chosen = settings.taskPlanningProvider?.trim()
  // A planning provider that starts with 'agent:' counts as not chosen. The model further down
  // follows the same decision, so that a provider never gets the model set for the other one.
  const own = chosen && !chosen.startsWith('agent:') ? chosen : null
  const agentId = own ?? settings.defaultAiProvider
  if (!agentId || !body.trim()) return null
  try {
    // Called only for its error, so that an agent that can't be resolved gives null.
    resolveAgent(settings, agentId)
  } catch {
    return null
  }
  const sizes = taskSizesFromSettings({ tasks: { sizes: settings.tasks?.sizes } })
  const list = sizes.map(({ id, shape }) => `- ${id}: ${SHAPES[shape ?? ''] ?? 'other'}`).join('\n')
  return {
    agentId,
    model: (own ? settings.taskPlanningModel : settings.defaultAiModel) ?? null,
    cwd,
    label: 'Task title',
    threadPrefix: 'task-suggestion',
    prompt: `Suggest a title of at most ten words and a size for this task.\n\nSizes:\n${list}\n\n<task>\n${body.slice(0, MAX_BODY)}\n</task>`,
    timeoutMs: TIMEOUT_MS,
    purpose: 'Task title and size',
    systemPrompt: 'Reply only with JSON: {"title": "…", "size": "…"}. No tools, no explanation.',
    responseSchema: {
      type: 'object',
      properties: { title: { type: 'string' }, size: { type: 'string', enum: sizes.map(({ id }) => id) } },
      required: ['title'],
    },
  }
}

export function normalizeTaskSuggestion(
  settings: Partial<AppSettings>,
  raw: unknown,
): CommandResult<'normalize_task_suggestion'> {
  // Unwraps an answer that stands in a code fence.
  const text = typeof raw === 'string' ? raw.trim().replace(/^```\w*\n([\s\S]*?)\n?```$/, '$1') : ''
  let found: unknown = raw
  try {
    found = text ? JSON.parse(text) : raw
  } catch {
    found = null
  }
  if (!isPlainRecord(found)) return null
  const title =
    typeof found.title === 'string' ? found.title.trim().replace(/\.$/, '').slice(0, MAX_TITLE) : ''
  const sizes = taskSizesFromSettings({ tasks: { sizes: settings.tasks?.sizes } })
  // A size that isn't in the settings is dropped, but a usable title is still returned.
  const size = sizes.find(({ id }) => id === found.size)?.id
  return title || size ? { ...(title && { title }), ...(size && { size }) } : null
}
