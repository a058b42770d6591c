import type { AgentDefinition, AgentToolPolicy, AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'

type Request = Extract<AiSessionEvent, { kind: 'permission-request' }>

export type RuntimeTool = 'read' | 'edit' | 'execute' | 'web'
const TOOL_OF_KIND: Record<string, RuntimeTool | undefined> = {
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

export const levelOf = (rules: AgentToolPolicy['mcp'], key: string): AgentToolRule =>
  rules[key] ?? rules['*'] ?? 'ask'

const askFirst = (rule: AgentToolRule): AgentToolRule => (rule === 'allow' ? 'ask' : rule)
const askFirstIn = (rules: AgentToolPolicy['mcp']) =>
  Object.fromEntries(Object.entries(rules).map(([key, rule]) => [key, askFirst(rule)]))
/** What holds for an agent: one that came with somebody's code can't allow itself anything but reading. */
export function effectiveTools({ foreign, tools }: AgentDefinition): AgentToolPolicy {
  if (!foreign) return tools
  return {
    read: tools.read,
    edit: askFirst(tools.edit),
    execute: askFirst(tools.execute),
    web: askFirst(tools.web),
    executeAllow: [],
    app: askFirstIn(tools.app),
    mcp: askFirstIn(tools.mcp),
    agents: askFirstIn(tools.agents),
  }
}
export const toolOfKind = (kind: string | null | undefined): RuntimeTool | undefined =>
  TOOL_OF_KIND[kind ?? '']
export const toolsThatAreOff = (tools: AgentToolPolicy): RuntimeTool[] =>
  (['read', 'edit', 'execute', 'web'] as const).filter(tool => tools[tool] === 'off')

/** Our own tools by what they are about; null for those with which an agent only speaks to the person. */
function groupOfOwnTool(name: string): string | null {
  if (/^(suggest_next_step|notify_user|react_to_message|list_agents|call_agent)$/.test(name)) return null
  if (/task|slice/.test(name) && !name.includes('background_task')) return 'tasks'
  if (/git|pull_request|branch|commit|worktree|diff/.test(name)) return 'git'
  if (/thread|monitor|message/.test(name)) return 'threads'
  return /setting|shortcut|variable|automation|script|env/.test(name) ? 'others' : 'panes'
}
/** These have commands run, each in its way. */
const RUNS =
  /(^|_)(run|restart|fire)_|automation_(graph|enabled|storage)|create_automation|palette_item|custom_script/
/** What the rules of a custom agent say to a tool of ours. */
export function findOwnToolRule(policy: AgentToolPolicy, name: string): AgentToolRule {
  const group = groupOfOwnTool(name)
  if (!group) return 'allow'
  return policy.execute === 'off' && RUNS.test(name) ? 'off' : levelOf(policy.app, group)
}
/** Whose tool is asked for: agents write "mcp__server__tool", "server_tool", "server.tool" or "tool (server MCP Server)". */
function findServerRule({ mcp }: AgentToolPolicy, { toolTitle }: Request): AgentToolRule {
  const rules = Object.entries(mcp).filter(([id]) => id !== '*')
  const named = rules.find(
    ([id]) =>
      toolTitle.startsWith(`mcp__${id}__`) ||
      toolTitle.includes(`(${id} MCP Server)`) ||
      (toolTitle.startsWith(id) && /^[_.:/]+\w+$/.test(toolTitle.slice(id.length))),
  )
  if (named) return named[1]
  return mcp['*'] && /^mcp__\w|\w MCP Server\)/.test(toolTitle) ? mcp['*'] : 'ask'
}

/** What the rules of a custom agent say to a request; what they don't know is left to the person. */
export function findToolRule(
  policy: AgentToolPolicy,
  request: Request,
  /** The tool of ours that it is about. */
  ownTool?: string,
): AgentToolRule {
  if (request.planApproval) return 'ask'
  if (ownTool) return findOwnToolRule(policy, ownTool)
  const tool = toolOfKind(request.toolKind)
  if (!tool) return findServerRule(policy, request)
  if (tool === 'execute' && policy.execute === 'ask' && isAllowedCommand(policy, commandOf(request)))
    return 'allow'
  return policy[tool]
}
