import type { AgentDefinition, AgentToolPolicy, AgentToolRule } from './agent-definition.ts'

type Rules = Readonly<Record<string, AgentToolRule>>
const ORDER: readonly AgentToolRule[] = ['allow', 'ask', 'off']

/** The rule for a key: its own, or else that of "*". */
export const permissionLevel = (rules: Rules, key: string): AgentToolRule =>
  (Object.hasOwn(rules, key) ? rules[key] : undefined) ?? rules['*'] ?? 'ask'

export const stricterRule = (one: AgentToolRule, other: AgentToolRule): AgentToolRule =>
  ORDER.indexOf(one) > ORDER.indexOf(other) ? one : other

const askFirst = (rule: AgentToolRule) => stricterRule(rule, 'ask')
const askFirstIn = (rules: Rules) =>
  Object.fromEntries(Object.entries(rules).map(([key, rule]) => [key, askFirst(rule)]))
/** The rules for an agent from somebody else's code: without asking it may only read. */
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

/** The rules that apply to an agent, which may be stricter than those in its file. */
export function effectiveTools({
  foreign,
  run,
  tools,
}: Pick<AgentDefinition, 'foreign' | 'run' | 'tools'>): AgentToolPolicy {
  const trusted = foreign ? withoutTrust(tools) : tools
  if (run.worksIn !== 'readonly') return trusted
  // The agent may only read, but commands could write files too, so the person has to allow each.
  return { ...trusted, edit: 'off', execute: askFirst(trusted.execute) }
}
