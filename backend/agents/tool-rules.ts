import type { AgentToolPolicy, AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'

type Request = Extract<AiSessionEvent, { kind: 'permission-request' }>

const TOOL_OF_KIND: Record<string, 'read' | 'edit' | 'execute' | 'web' | undefined> = {
  read: 'read',
  search: 'read',
  edit: 'edit',
  delete: 'edit',
  move: 'edit',
  execute: 'execute',
  fetch: 'web',
}

/** The command that a request wants to run; some agents give it as a list of words. */
function commandOf({ detail }: Request): string | null {
  try {
    const { command } = JSON.parse(detail?.rawInput ?? '') as { command?: unknown }
    if (Array.isArray(command)) return command.join(' ')
    return typeof command === 'string' ? command : null
  } catch {
    return null
  }
}
/** A command that begins as allowed, and holds nothing that could start another one. */
function isAllowedCommand({ executeAllow }: AgentToolPolicy, command: string | null): boolean {
  if (!command || /[;&|<>`$\n\r()]/.test(command)) return false
  return executeAllow.some(prefix => {
    const start = prefix.trim()
    return start !== '' && (command === start || command.startsWith(`${start} `))
  })
}

/** What the rules of a custom agent say to a request; what they don't know is left to the person. */
export function findToolRule(policy: AgentToolPolicy, request: Request): AgentToolRule {
  const tool = TOOL_OF_KIND[request.toolKind]
  if (!tool || request.planApproval) return 'ask'
  if (tool === 'execute' && policy.execute === 'ask' && isAllowedCommand(policy, commandOf(request)))
    return 'allow'
  return policy[tool]
}
