/*
 * Turns raw, possibly malformed settings into typed values for agents, accounts, permissions,
 * colors and model lists, and computes changed copies of some of them. The normalizers take
 * `unknown` and drop or replace bad parts instead of throwing, so one bad entry doesn't cost the
 * rest of a list. The functions that change a value return a new one and leave their arguments
 * alone; those for model lists pass their result through the normalizer again, which enforces the
 * length limits.
 */
import { isBuiltinAgentId, parseAgentProfileId } from '@shared/agent-ids.ts'
import {
  type AgentProfile,
  type CustomAgent,
  type RegistryAgentSelection,
  REMOTE_CONTROL_PERMISSIONS,
  type RemoteControlPermissions,
} from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isPlainRecord, mapRecord, textMap, trimmedOrAbsent } from '@shared/value-coercers.ts'
import { normalizeHexColor } from '@/model/app/colors/color-palette.ts'
import { texts } from './rules.ts'
import { settingValuesEqual } from './schema-engine.ts'

const records = (raw: unknown) => (Array.isArray(raw) ? raw : []).filter(isPlainRecord)
/**
 * Doesn't trim, so a text of spaces counts as filled.
 */
const filled = (value: unknown): value is string => typeof value === 'string' && value !== ''

/**
 * An agent without a usable id, name or command is dropped whole, while bad optional parts are
 * only replaced: non-text arguments are left out and a non-text icon becomes null. Names and
 * commands keep their spaces here.
 */
export function normalizeCustomAgents(raw: unknown): CustomAgent[] {
  return records(raw).flatMap(({ id, name, command, args, env, icon }) =>
    filled(id) && filled(name) && filled(command)
      ? {
          id,
          name,
          command,
          args: (Array.isArray(args) ? args : []).filter(arg => typeof arg === 'string'),
          env: textMap(env),
          icon: typeof icon === 'string' ? icon : null,
        }
      : [],
  )
}
/**
 * Trimming has to come before the last filter: a name of two spaces passes
 * `normalizeCustomAgents`, becomes empty here, and only then is the agent dropped.
 */
export function submitCustomAgents(agents: CustomAgent[]): CustomAgent[] {
  return normalizeCustomAgents(agents)
    .map(agent => ({ ...agent, name: agent.name.trim(), command: agent.command.trim() }))
    .filter(({ name, command }) => name && command)
}
/**
 * Entries with the id of a built-in agent are dropped. Repeated ids are kept, unlike in
 * `normalizeAgentProfiles`.
 */
export function normalizeRegistryAgents(raw: unknown): RegistryAgentSelection[] {
  return records(raw).flatMap(({ id, env }) =>
    filled(id) && !isBuiltinAgentId(id) ? { id, env: textMap(env) } : [],
  )
}
export function normalizeAgentProfiles(raw: unknown): AgentProfile[] {
  const kept = new Map<string, AgentProfile>()
  for (const { id: rawId, name: rawName, env } of records(raw)) {
    const [id, name] = [trimmedOrAbsent(rawId), trimmedOrAbsent(rawName)]
    // The first profile with an id wins. Ids are compared after trimming, so 'a' and ' a ' are
    // duplicates. The id must also parse as one that names a profile, not just an agent.
    if (id && name && !kept.has(id) && parseAgentProfileId(id).profile && !isBuiltinAgentId(id))
      kept.set(id, { id, name, env: textMap(env) })
  }
  return [...kept.values()]
}
/**
 * Returns which account each project uses for an agent. An account that belongs to another agent is dropped. If `profiles` is
 * given, so are accounts that it lacks.
 */
export function normalizeAgentProfileMap(
  raw: unknown,
  profiles?: readonly AgentProfile[],
  isKept: (projectId: string) => boolean = () => true,
): Record<string, Record<string, string>> {
  return mapRecord(raw, (accounts, projectId) => {
    if (!isKept(projectId)) return undefined
    const kept = mapRecord(accounts, (id, agentId) => {
      // The agent's own id stands for its default account, which is expressed by having no entry,
      // so it isn't kept as a value.
      const known = typeof id === 'string' && id !== agentId && parseAgentProfileId(id).base === agentId
      return known && (!profiles || profiles.some(profile => profile.id === id)) ? id : undefined
    })
    // A project without any remaining account gets no entry, rather than an empty record.
    return Object.keys(kept).length ? kept : undefined
  })
}

/** Sets which projects use a certain account of an agent. If `accountId` is the agent's own id, they use its default account. */
export function setOverrideField(
  defaults: AppSettings['agentAccountDefaults'],
  agentId: string,
  accountId: string,
  projectIds: readonly string[],
): AppSettings['agentAccountDefaults'] {
  // Projects outside `projectIds` are visited too, because they may have to lose the account:
  // `projectIds` is the complete list of its users, not an addition.
  const ids = new Set([...Object.keys(defaults), ...projectIds])
  const entries = [...ids].flatMap(projectId => {
    const chosen = projectIds.includes(projectId)
    const { [agentId]: current, ...others } = defaults[projectId] ?? {}
    const account = chosen ? (accountId === agentId ? undefined : accountId) : current
    // Example for agent 'x', account 'work' and projects ['p3'], with defaults { p1: { x: 'work'
    // }, p2: { x: 'home' } }: p1 isn't chosen but has 'work', so it loses it and its empty entry
    // goes. p2 keeps 'home' and p3 gets 'work'. Entries for other agents stay in `others`.
    const own = account && (chosen || account !== accountId) ? { ...others, [agentId]: account } : others
    return Object.keys(own).length ? [[projectId, own] as const] : []
  })
  return Object.fromEntries(entries)
}

/**
 * `withoutEnv` removes environment variables before an export, because they may be secret. `withEnvOf` restores them after an
 * import.
 */
export const withoutEnv = <T extends { env: Record<string, string> }>(agents: T[]): T[] =>
  agents.map(agent => ({ ...agent, env: {} }))
/**
 * The imported `env` is always replaced: by that of the first current agent with the same id, or
 * by an empty record if there is none.
 */
export const withEnvOf = <T extends { id: string; env: Record<string, string> }>(
  imported: T[],
  current: T[],
): T[] => imported.map(agent => ({ ...agent, env: { ...current.find(({ id }) => id === agent.id)?.env } }))
/**
 * Restores the environment variables of custom agents after an import. The file may name another program with the same id, which
 * must not get the secrets.
 */
export const restoreCustomAgentEnv = (imported: CustomAgent[], current: CustomAgent[]): CustomAgent[] =>
  withEnvOf(
    imported,
    current.filter(agent =>
      imported.some(
        ({ id, command, args }) =>
          id === agent.id && command === agent.command && settingValuesEqual(args, agent.args),
      ),
    ),
  )

export function defaultRemoteControlPermissions(): RemoteControlPermissions {
  return normalizeRemoteControlPermissions(null)
}
/**
 * Only a literal true grants a permission. Missing values, 1 or 'true' all give false, so null
 * yields a record with everything denied, which serves as the default.
 */
export function normalizeRemoteControlPermissions(raw: unknown): RemoteControlPermissions {
  const source = isPlainRecord(raw) ? raw : {}
  const flags = REMOTE_CONTROL_PERMISSIONS.map(name => [name, source[name] === true])
  return Object.fromEntries(flags) as RemoteControlPermissions
}

const ECOSYSTEMS = ['cargo', 'node', 'web', 'python', 'jvm', 'worktree']
export function normalizeDiskSpaceEcosystems(raw: unknown): Record<string, unknown> {
  const source = isPlainRecord(raw) ? raw : {}
  // Works the other way round from the permissions: an ecosystem is on unless its value is exactly
  // false. The flags are spread last to replace the raw values, and other keys of the source pass
  // through unchecked.
  return { ...source, ...Object.fromEntries(ECOSYSTEMS.map(name => [name, source[name] !== false])) }
}

export const usageLevels = ['ok', 'low', 'critical'] as const
export type UsageLevel = (typeof usageLevels)[number]
const LEVEL_COLORS: Record<UsageLevel, string> = {
  ok: 'var(--ui-primary)',
  low: 'var(--ui-warning)',
  critical: 'var(--ui-error)',
}
export function usageLevelColor(level: UsageLevel, colors: AppSettings['aiUsageBarColors']): string {
  // Only null or undefined falls back to the theme's color.
  return colors[level] ?? LEVEL_COLORS[level]
}
export function normalizeUsageBarColors(raw: unknown): AppSettings['aiUsageBarColors'] {
  const { ok, low, critical } = isPlainRecord(raw) ? raw : {}
  return { ok: normalizeHexColor(ok), low: normalizeHexColor(low), critical: normalizeHexColor(critical) }
}

const MAX_FAVORITES = 100
const MAX_RECENTS = 5
type ModelLists = Record<string, string[]>

/**
 * Cuts from the end, so whatever the callers put first survives. Agents whose list has no usable
 * text lose their entry.
 */
const modelLists = (raw: unknown, most: number): ModelLists =>
  mapRecord(raw, list => (texts(list).length ? texts(list).slice(0, most) : undefined))
export const normalizeModelFavorites = (raw: unknown): ModelLists => modelLists(raw, MAX_FAVORITES)
export const normalizeModelRecents = (raw: unknown): ModelLists => modelLists(raw, MAX_RECENTS)

export function toggleAiModelFavorite(favorites: ModelLists, agentId: string, modelId: string): ModelLists {
  const list = favorites[agentId] ?? []
  // A new favorite goes to the front, so with 100 already stored the last one drops out. Removing
  // an agent's only favorite removes its entry as well.
  const next = list.includes(modelId) ? list.filter(id => id !== modelId) : [modelId, ...list]
  return normalizeModelFavorites({ ...favorites, [agentId]: next })
}
export function recordAiModelRecent(recents: ModelLists, agentId: string, modelId: string): ModelLists {
  // The latest model goes first, so when a sixth different model is added, the oldest of the five
  // falls off.
  return normalizeModelRecents({ ...recents, [agentId]: [modelId, ...(recents[agentId] ?? [])] })
}
