import type { AgentToolPolicy, AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel, stricterRule } from '@shared/agents/tool-rules.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'

type Request = Extract<AiSessionEvent, { kind: 'permission-request' }>

export type RuntimeTool = 'read' | 'edit' | 'execute' | 'web'
/** Abilities that can be disabled before an agent starts. "skills" are those that its runtime finds by itself. */
export type TakenTool = RuntimeTool | 'skills'
export interface AgentRules extends AgentToolPolicy {
  withoutSkills?: true
}
const TOOL_OF_KIND: Record<string, RuntimeTool | undefined> = {
  read: 'read',
  search: 'read',
  edit: 'edit',
  delete: 'edit',
  move: 'edit',
  execute: 'execute',
  fetch: 'web',
}

/** The command line of a request. Some agents send it as a list of words. */
function commandOf({ detail }: Request): string | null {
  try {
    const { command } = JSON.parse(detail?.rawInput ?? '') as { command?: unknown }
    if (Array.isArray(command)) return command.join(' ')
    return typeof command === 'string' ? command : null
  } catch {
    return null
  }
}
/** Whether a command begins with an allowed prefix, and can't start any other command. */
function isAllowedCommand({ executeAllow }: AgentToolPolicy, command: string | null): boolean {
  if (!command || /[;&|<>`$\n\r()]/.test(command)) return false
  return executeAllow.some(prefix => {
    const start = prefix.trim()
    return start !== '' && (command === start || command.startsWith(`${start} `))
  })
}

export const toolOfKind = (kind: string | null | undefined): RuntimeTool | undefined =>
  TOOL_OF_KIND[kind ?? '']
export const toolsThatAreOff = (tools: AgentToolPolicy): RuntimeTool[] =>
  (['read', 'edit', 'execute', 'web'] as const).filter(tool => tools[tool] === 'off')

export const takenTools = (rules: AgentRules): TakenTool[] => [
  ...toolsThatAreOff(rules),
  ...(rules.withoutSkills ? (['skills'] as const) : []),
]

/** The rule group of one of the app's own tools. Null for tools that only talk to the person. */
function groupOfOwnTool(name: string): string | null {
  if (/^(suggest_next_step|notify_user|react_to_message|list_agents|call_agent)$/.test(name)) return null
  if (/task|slice/.test(name) && !name.includes('background_task')) return 'tasks'
  if (/git|pull_request|branch|commit|worktree|diff/.test(name)) return 'git'
  if (/thread|monitor|message/.test(name)) return 'threads'
  return /setting|shortcut|variable|automation|script|env/.test(name) ? 'others' : 'panes'
}
/** Tools that run commands, directly or later. They also need the rule for commands. */
const RUNS =
  /(^|_)(run|restart|fire)_|automation_(graph|enabled|storage)|create_automation|palette_item|custom_script/
/** A custom agent's rule for one of the app's own tools. */
export function findOwnToolRule(policy: AgentToolPolicy, name: string): AgentToolRule {
  const group = groupOfOwnTool(name)
  if (!group) return 'allow'
  const rule = permissionLevel(policy.app, group)
  return RUNS.test(name) ? stricterRule(rule, policy.execute) : rule
}
/** Titles that contain a server's full name: "mcp__server__tool" or "tool (server MCP Server)". */
const FULL_NAME = /^mcp__(\w[\w.-]*?)__\w|\((\w[\w.-]*) MCP Server\)/
/** The rule for an MCP server's tool. Some agents also write "server_tool" or "server.tool". */
function findServerRule({ mcp }: AgentToolPolicy, { toolTitle }: Request): AgentToolRule {
  const rules = Object.entries(mcp).filter(([id]) => id !== '*')
  const named = rules.find(
    ([id]) =>
      toolTitle.startsWith(`mcp__${id}__`) ||
      toolTitle.includes(`(${id} MCP Server)`) ||
      (toolTitle.startsWith(id) && /^[_.:/]+\w+$/.test(toolTitle.slice(id.length))),
  )
  if (named) return named[1]
  return mcp['*'] && FULL_NAME.test(toolTitle) ? mcp['*'] : 'ask'
}

/** A custom agent's rule for a permission request. The person decides where no rule fits. */
export function findToolRule(
  policy: AgentToolPolicy,
  request: Request,
  /** The app's own tool that the request is for. */
  ownTool?: string,
): AgentToolRule {
  if (request.planApproval) return 'ask'
  if (ownTool) return findOwnToolRule(policy, ownTool)
  const tool = toolOfKind(request.toolKind)
  if (!tool) return findServerRule(policy, request)
  if (tool === 'execute' && policy.execute === 'ask' && isAllowedCommand(policy, commandOf(request)))
    return 'allow'
  // An MCP tool may report itself as a search, but the server's rule must apply too.
  const isOfServer = FULL_NAME.test(request.toolTitle)
  return isOfServer ? stricterRule(policy[tool], findServerRule(policy, request)) : policy[tool]
}
