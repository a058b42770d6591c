import type { AgentToolPolicy, AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel, stricterRule } from '@shared/agents/tool-rules.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { toolCommand } from '../tool-texts.ts'

type Request = Extract<AiSessionEvent, { kind: 'permission-request' }>

export type RuntimeTool = 'read' | 'edit' | 'execute' | 'web'
/** Tools that can be withheld from an agent. "skills" are those that the agent program finds by itself. */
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

/** Tells if a command begins in a way that the rules allow, and can't start any other command. */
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

/**
 * Tells if an agent's program has to request permission before it changes anything. Orvo applies a custom agent's rules to these
 * requests, so the rules would have no effect on a program that sends none.
 */
export const mustAskFirst = ({ edit, execute }: AgentToolPolicy): boolean =>
  edit !== 'allow' || execute !== 'allow'

export const takenTools = (rules: AgentRules): TakenTool[] => [
  ...toolsThatAreOff(rules),
  ...(rules.withoutSkills ? (['skills'] as const) : []),
]

/** Returns the group of rules to which one of Orvo's own tools belongs. Null for tools that only talk to the person. */
function groupOfOwnTool(name: string): string | null {
  if (/^(suggest_next_step|notify_user|react_to_message|list_agents|call_agent|draft_agent)$/.test(name))
    return null
  if (/task|slice/.test(name) && !name.includes('background_task')) return 'tasks'
  if (/git|pull_request|branch|commit|worktree|diff/.test(name)) return 'git'
  if (/thread|monitor|message/.test(name)) return 'threads'
  return /setting|shortcut|variable|automation|script|env/.test(name) ? 'others' : 'panes'
}
/**
 * Matches tools that run commands, either at once or later. An agent that may run none doesn't get them. For one that has to ask,
 * the page asks the person, because only there the command is known.
 */
const RUNS =
  /(^|_)(run|restart|fire)_|automation_(graph|enabled|storage)|create_automation|palette_item|custom_script/
/** Returns a custom agent's rule for one of Orvo's own tools. */
export function findOwnToolRule(policy: AgentToolPolicy, name: string): AgentToolRule {
  const group = groupOfOwnTool(name)
  if (!group) return 'allow'
  const rule = permissionLevel(policy.app, group)
  return policy.execute === 'off' && RUNS.test(name) ? 'off' : rule
}
/** Matches titles with the full name of an MCP server: "mcp__server__tool" or "tool (server MCP Server)". */
const FULL_NAME = /^mcp__(\w[\w.-]*?)__\w|\((\w[\w.-]*) MCP Server\)/
/** Returns the rule for a tool of an MCP server. Some agents write its name as "server_tool" or "server.tool". */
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

/** Returns a custom agent's rule for what it asks to do. Where no rule fits, the person is asked. */
export function findToolRule(
  policy: AgentToolPolicy,
  request: Request,
  /** Name of the tool, if it is one of Orvo's own. */
  ownTool?: string,
): AgentToolRule {
  if (request.planApproval) return 'ask'
  if (ownTool) return findOwnToolRule(policy, ownTool)
  const tool = toolOfKind(request.toolKind)
  if (!tool) return findServerRule(policy, request)
  if (
    tool === 'execute' &&
    policy.execute === 'ask' &&
    isAllowedCommand(policy, toolCommand(request.detail?.rawInput))
  )
    return 'allow'
  // A tool of an MCP server may call itself a search. The rule for that server has to apply as well.
  const isOfServer = FULL_NAME.test(request.toolTitle)
  return isOfServer ? stricterRule(policy[tool], findServerRule(policy, request)) : policy[tool]
}
