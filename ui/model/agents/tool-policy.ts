/*
 * Builds tool policies from presets, recognises which preset a policy amounts to and counts what
 * it permits. In the maps of a policy, '*' holds the rule for keys that aren't listed, so rules
 * are read through `permissionLevel` instead of directly. Policies are therefore compared by
 * effect, and one that lists extra servers can still match a preset.
 */
import type { AgentScope, AgentToolPolicy, AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'

export type AgentPermissionPreset = 'read-only' | 'standard' | 'full-access'
type Rules = Record<string, AgentToolRule>
const MAPS = ['app', 'mcp', 'agents'] as const
const TOOLS = ['read', 'edit', 'execute', 'web'] as const

/**
 * The first argument follows the order read, edit, execute, web. Each map is copied, because `mcp`
 * and `agents` come from the same object and a key written to one would otherwise show up in the
 * other.
 */
const policy = (
  [read, edit, execute, web]: readonly AgentToolRule[],
  app: Rules,
  others: Rules,
): AgentToolPolicy => ({
  read: read!,
  edit: edit!,
  execute: execute!,
  web: web!,
  executeAllow: [],
  app: { ...app },
  mcp: { ...others },
  agents: { ...others },
})
/**
 * Presets are functions so that each call gives a new policy, which `agentToolPolicyFromPreset`
 * may then fill in without changing the preset itself.
 */
const PRESETS: Readonly<Record<AgentPermissionPreset, () => AgentToolPolicy>> = {
  'read-only': () =>
    policy(['allow', 'off', 'off', 'allow'], { '*': 'off', threads: 'allow' }, { '*': 'off' }),
  standard: () => policy(['allow', 'ask', 'ask', 'ask'], {}, {}),
  'full-access': () => policy(['allow', 'allow', 'allow', 'allow'], { '*': 'allow' }, { '*': 'allow' }),
}

export const agentToolPermissionRows = [
  { key: 'read', label: 'Read files', icon: 'i-lucide-file-text' },
  { key: 'edit', label: 'Edit files', icon: 'i-lucide-pencil' },
  { key: 'execute', label: 'Run commands', icon: 'i-lucide-square-terminal' },
  { key: 'web', label: 'Web search and fetch', icon: 'i-lucide-globe' },
] as const
export const agentAppPermissionGroups = [
  { key: 'threads', label: 'Threads and messages', icon: 'i-lucide-message-square' },
  { key: 'tasks', label: 'Tasks', icon: 'i-lucide-circle-dot' },
  { key: 'git', label: 'Git and pull requests', icon: 'i-lucide-git-branch' },
  { key: 'panes', label: 'Panes and layout', icon: 'i-lucide-panels-top-left' },
] as const

/** The policy of a preset. Servers, groups and agents named in `current` stay listed, with the preset's rule for them. */
export function agentToolPolicyFromPreset(
  preset: AgentPermissionPreset,
  current?: AgentToolPolicy,
): AgentToolPolicy {
  const next = PRESETS[preset]()
  // '*' is skipped because the preset's own wildcard must stay in force. A server with 'ask' in
  // `current` becomes 'off' under 'read-only'.
  for (const map of current ? MAPS : [])
    for (const key of Object.keys(current![map]))
      if (key !== '*') next[map][key] = permissionLevel(PRESETS[preset]()[map], key)
  return next
}

/** Finds the preset that a policy matches; null if it matches none. */
export function presetOfToolPolicy(tools: AgentToolPolicy): AgentPermissionPreset | null {
  // Keys of both sides are compared, so a rule that only one side lists still counts. '*' is added
  // for the keys that neither lists.
  const equals = (preset: AgentToolPolicy) =>
    !tools.executeAllow.length &&
    TOOLS.every(tool => tools[tool] === preset[tool]) &&
    MAPS.every(map =>
      ['*', ...Object.keys(tools[map]), ...Object.keys(preset[map])].every(
        key => permissionLevel(tools[map], key) === permissionLevel(preset[map], key),
      ),
    )
  const names = Object.keys(PRESETS) as AgentPermissionPreset[]
  return names.find(name => equals(PRESETS[name]())) ?? null
}

export function countEnabledPermissions(
  tools: AgentToolPolicy,
  mcpServers: readonly string[] = Object.keys(tools.mcp),
): number {
  const named = (keys: readonly string[]) => keys.filter(key => key !== '*')
  // 'ask' counts as enabled, as only 'off' is left out. '*' is no permission of its own and is
  // dropped from servers and agents.
  const levels = [
    ...TOOLS.map(tool => tools[tool]),
    ...agentAppPermissionGroups.map(({ key }) => permissionLevel(tools.app, key)),
    ...named(mcpServers).map(key => permissionLevel(tools.mcp, key)),
    ...named(Object.keys(tools.agents)).map(key => permissionLevel(tools.agents, key)),
  ]
  return levels.filter(level => level !== 'off').length
}

/** The global items and those of the scope's project. */
export function agentsInScope<T extends { projectId?: string | null }>(
  items: readonly T[],
  scope: AgentScope,
): T[] {
  return items.filter(
    ({ projectId }) => !projectId || (scope.kind === 'project' && projectId === scope.projectId),
  )
}
