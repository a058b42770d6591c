import type { AgentDefinition, AgentToolPolicy, AgentToolRule } from './agent-definition.ts'

type Rules = Readonly<Record<string, AgentToolRule>>
const ORDER: readonly AgentToolRule[] = ['allow', 'ask', 'off']

/** What holds for one of the things that a map of rules is about. */
export const permissionLevel = (rules: Rules, key: string): AgentToolRule =>
  (Object.hasOwn(rules, key) ? rules[key] : undefined) ?? rules['*'] ?? 'ask'

export const stricterRule = (one: AgentToolRule, other: AgentToolRule): AgentToolRule =>
  ORDER.indexOf(one) > ORDER.indexOf(other) ? one : other

const askFirst = (rule: AgentToolRule) => stricterRule(rule, 'ask')
const askFirstIn = (rules: Rules) =>
  Object.fromEntries(Object.entries(rules).map(([key, rule]) => [key, askFirst(rule)]))
/** An agent that came with somebody's code can't allow itself anything but reading. */
export const withoutTrust = (tools: AgentToolPolicy): AgentToolPolicy => ({
  read: tools.read,
  edit: askFirst(tools.edit),
  execute: askFirst(tools.execute),
  web: askFirst(tools.web),
  executeAllow: [],
  app: askFirstIn(tools.app),
  mcp: askFirstIn(tools.mcp),
  agents: askFirstIn(tools.agents),
})

/** What holds for an agent, whatever its file says. */
export function effectiveTools({
  foreign,
  run,
  tools,
}: Pick<AgentDefinition, 'foreign' | 'run' | 'tools'>): AgentToolPolicy {
  const trusted = foreign ? withoutTrust(tools) : tools
  if (run.worksIn !== 'readonly') return trusted
  // Commands could write, too: only those that the person lets through.
  return { ...trusted, edit: 'off', execute: askFirst(trusted.execute) }
}
