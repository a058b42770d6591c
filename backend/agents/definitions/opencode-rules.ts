import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'
import { OWN_SERVER } from '../own-server.ts'
import type { AgentRules } from './tool-rules.ts'

type Action = 'allow' | 'ask' | 'deny'
type Permission = Action | Record<string, Action | Record<string, Action>>
export interface OpenCodeSettings {
  permission?: Permission
  agent?: Record<string, { permission?: Permission }>
}

/** OpenCode's permissions for each kind of tool in a custom agent's rules. */
const PERMISSIONS = {
  read: ['read', 'glob', 'grep', 'list'],
  edit: ['edit'],
  execute: ['bash'],
  web: ['webfetch', 'websearch'],
} as const

/** Tells if a name in OpenCode's settings, which may have wildcards, matches a permission. */
function matchesPermission(name: string, permission: string): boolean {
  const pattern = name
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.')
  return new RegExp(`^${pattern}$`).test(permission)
}
/**
 * Returns the person's settings for a permission, but with "ask" in place of "allow". OpenCode applies the last matching pattern,
 * so the patterns keep their order.
 */
function withoutAllow(
  permission: string,
  given: readonly (Permission | undefined)[],
): Record<string, Action> {
  const found = new Map<string, Action>([['*', 'ask']])
  for (const own of given)
    for (const [name, rules] of Object.entries(typeof own === 'string' ? { '*': own } : (own ?? {})))
      if (matchesPermission(name, permission))
        for (const [pattern, action] of Object.entries(typeof rules === 'string' ? { '*': rules } : rules)) {
          found.delete(pattern)
          found.set(pattern, action === 'allow' ? 'ask' : action)
        }
  return Object.fromEntries(found)
}

/**
 * Returns environment variables that make OpenCode follow the rules of a custom agent, and the person's own settings where these are
 * stricter. Other agents ignore them.
 */
export function rulesForOpenCode(
  rules: AgentRules,
  servers: readonly { name: string }[],
  settings: OpenCodeSettings | null,
): Record<string, string> {
  const tools = Object.entries(PERMISSIONS).flatMap(([tool, names]) =>
    names.map((name): [string, AgentToolRule] => [name, rules[tool as keyof typeof PERMISSIONS]]),
  )
  const all: [string, AgentToolRule][] = rules.withoutSkills ? [...tools, ['skill', 'off']] : tools
  const toPermission = (...given: (Permission | undefined)[]): Permission => ({
    // A single word for all permissions ("permission": "ask") becomes the pattern "*", because OpenCode would drop the word when it
    // merges the person's permissions with those that Orvo adds here.
    ...(typeof given.at(-1) === 'string' && { '*': given.at(-1) as Action }),
    ...Object.fromEntries(
      all.flatMap(([name, rule]) => {
        // Tools that the rules allow follow the person's own settings, which may be stricter.
        if (rule === 'allow') return []
        // OpenCode applies the last matching name. "bash" would keep its place in the person's settings, but "bas?" is new there,
        // so it comes last.
        const last = `${name.slice(0, -1)}?`
        return [[last, rule === 'off' ? 'deny' : withoutAllow(name, given)]]
      }),
    ),
    ...Object.fromEntries(
      servers.flatMap(({ name }): [string, Action][] => {
        // Orvo's own tools always need a permission request, because Orvo checks the rule for each call then.
        const rule = name.startsWith(OWN_SERVER) ? 'ask' : permissionLevel(rules.mcp, name)
        return rule === 'allow' ? [] : [[`${name}_*`, rule === 'off' ? 'deny' : 'ask']]
      }),
    ),
  })
  const { agent = {}, permission } = settings ?? {}
  // Settings of a single agent of OpenCode take precedence over those for all.
  const agents = Object.entries(agent).flatMap(([name, own]) =>
    own.permission ? [[name, { permission: toPermission(permission, own.permission) }]] : [],
  )
  return {
    OPENCODE_PERMISSION: JSON.stringify(toPermission(permission)),
    ...(agents.length && { OPENCODE_CONFIG_CONTENT: JSON.stringify({ agent: Object.fromEntries(agents) }) }),
  }
}
