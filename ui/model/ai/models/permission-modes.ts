import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentConfigOption, AgentSelectOption } from '@shared/ai/agent-options.ts'
import { ASKS_FIRST, isFullAccessModeValue } from '@shared/ai-modes.ts'
import { isOmpAgentId } from '../../agents/agents.ts'
import { selectOptionsOf } from './models.ts'

export const AGENT_DEFAULT_PERMISSION_MODE = 'agent-default'
/** Working modes that some agents list among their permission levels. They are hidden there. */
const NO_PERMISSION_LEVELS = ['agent', 'plan', 'read-only']

type ConfigOptions = readonly AgentConfigOption[] | null | undefined

export function isAutoAcceptPermissionMode(
  option: Pick<AgentSelectOption, 'value' | 'autoAcceptPermissionMode'> | null | undefined,
): boolean {
  return option ? (option.autoAcceptPermissionMode ?? isFullAccessModeValue(option.value)) : false
}
function isHiddenPermissionMode(option: AgentSelectOption): boolean {
  return option.hiddenPermissionMode ?? NO_PERMISSION_LEVELS.includes(option.value)
}
export function visiblePermissionModes(options: readonly AgentSelectOption[]): AgentSelectOption[] {
  return options.filter(option => !isHiddenPermissionMode(option))
}
/**
 * Finds an agent's permission mode for a value. Agents have their own names for full access and for asking first, so these two are
 * found by their properties.
 */
export function findPermissionMode(
  value: string | null,
  options: readonly AgentSelectOption[],
): AgentSelectOption | undefined {
  const own = options.find(option => option.value === value)
  if (own) return own
  if (value === ASKS_FIRST) return options.find(({ asksFirst }) => asksFirst)
  return isFullAccessModeValue(value) ? options.find(isAutoAcceptPermissionMode) : undefined
}
const NAMES: Readonly<Record<string, string>> = { [ASKS_FIRST]: 'Asks first', default: 'Default' }
export function permissionModeName(value: string, options: readonly AgentSelectOption[]): string {
  const own = findPermissionMode(value, options)
  return own?.name ?? (isFullAccessModeValue(value) ? 'Full access' : (NAMES[value] ?? value))
}
export function permissionModeOptions(configOptions: ConfigOptions): AgentSelectOption[] {
  return visiblePermissionModes(selectOptionsOf(configOptions, 'mode'))
}
/**
 * The next mode when cycling through the modes by key; null is the agent's default, undefined means that there is no choice. Full
 * access comes last, so that the next press leaves it.
 */
export function nextPermissionMode(
  configOptions: ConfigOptions,
  current: string | null | undefined,
): string | null | undefined {
  const options = permissionModeOptions(configOptions)
  const asking = options.filter(option => !isAutoAcceptPermissionMode(option))
  const free = options.filter(isAutoAcceptPermissionMode).slice(0, 1)
  const modes = [null, ...[...asking, ...free].map(({ value }) => value)]
  if (modes.length < 2) return undefined
  const at = modes.indexOf(current ?? null)
  return at < 0 ? null : modes[(at + 1) % modes.length]
}
function isPermissionModeOffered(configOptions: ConfigOptions, mode: string | null): boolean {
  return (
    [null, ASKS_FIRST].includes(mode) ||
    permissionModeOptions(configOptions).some(({ value }) => value === mode)
  )
}
/** Whether an agent asks first in a permission mode. */
export const isAskingPermissionMode = (configOptions: ConfigOptions, mode: string | null): boolean =>
  findPermissionMode(mode, selectOptionsOf(configOptions, 'mode'))?.asksFirst === true
export function resolvePermissionMode(
  agentId: string,
  mode: string | null,
  configOptions: ConfigOptions,
): string | null {
  return !isOmpAgentId(agentId) && isPermissionModeOffered(configOptions, mode) ? mode : null
}

/** The saved mode of an agent. A profile without a saved mode uses that of its base agent. */
export function permissionModeFor(
  saved: Readonly<Record<string, string>> | null | undefined,
  agentId: string,
  configOptions: ConfigOptions,
): string | null {
  const own = [agentId, baseAgentId(agentId)].find(id => saved && Object.hasOwn(saved, id))
  const mode = own === undefined ? null : saved![own]!
  return !configOptions?.length || isPermissionModeOffered(configOptions, mode) ? mode : null
}
