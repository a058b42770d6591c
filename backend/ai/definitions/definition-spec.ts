import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import type { AgentSummary } from '@shared/ai/turn-origins.ts'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'

/** Where the instructions may speak of the place and the day. */
function fillIn(instructions: string, root: string, callerTitle: string): string {
  const values: Record<string, string> = {
    'project.name': root.split(/[/\\]/).findLast(Boolean) ?? root,
    'project.path': root,
    date: new Date().toISOString().slice(0, 10),
    'caller.title': callerTitle,
  }
  return instructions.replace(/\{\{([\w.]+)\}\}/g, (whole, name: string) => values[name] ?? whole)
}

/** With what a custom agent works: its own runtime and model, or those of whoever needs it. */
export function specOfDefinition(
  { account, effort, instructions, model, runtime, speed, tools }: AgentDefinition,
  usual: { agentId: string; model: string | null },
  root: string,
  callerTitle = '',
): Pick<AiSessionSpec, 'agentId' | 'model' | 'effort' | 'speed' | 'permissionMode' | 'systemPrompt'> {
  const isFree = tools.edit === 'allow' && tools.execute === 'allow'
  return {
    agentId: runtime ? runtime + (account ? `#${account}` : '') : usual.agentId,
    model: model ?? (runtime ? null : usual.model),
    effort: effort ?? null,
    speed: speed ?? null,
    // The agent must ask, for its rules to be heard.
    permissionMode: isFree ? null : 'default',
    systemPrompt: fillIn(instructions, root, callerTitle) || null,
  }
}
export const summaryOfDefinition = ({ avatar, handle, id, name }: AgentDefinition): AgentSummary => ({
  id,
  name,
  handle,
  avatar,
})
