/*
 * Works out which settings a thread will have once its pending changes apply, and describes these
 * changes in words. `sessionSettingLabeler` makes a function that names a single value, and
 * `pendingSettingsSummary` uses such a function for each pending field. Throughout, null is a real
 * choice, the default, while undefined means that a field isn't pending.
 */
import { normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import { type AgentConfigOption, listSelectOptions } from '@shared/ai/agent-options.ts'
import type { AiSession, PendingSettings } from '@shared/ai/session-records.ts'
import type { NamedAgent } from '@shared/agent-ids.ts'
import { dropAbsentFields } from '@shared/value-coercers.ts'
import { isAiSessionView, type PageAiSession } from '../page-session.ts'
import { permissionModeName } from './permission-modes.ts'
import { formatSpeedTierLabel, getSpeedTierOptions } from './speed-tiers.ts'

/**
 * This order is also the order of the labels in the summary.
 */
const FIELDS = ['provider', 'model', 'effort', 'speed', 'mode', 'permissionMode'] as const
export type SessionSettingField = (typeof FIELDS)[number]
export type SettingLabeler = (field: SessionSettingField, value: string | null) => string

/**
 * The field `permissionMode` is looked up under the category "mode". The field `mode` has no
 * category, so its value is only capitalized.
 */
const CATEGORIES: Partial<Record<SessionSettingField, string>> = {
  model: 'model',
  permissionMode: 'mode',
  effort: 'thought_level',
}
const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

export function sessionSettingLabeler({
  configOptions,
  fallbackConfigOptions = [],
  agents,
}: {
  configOptions: readonly AgentConfigOption[]
  fallbackConfigOptions?: readonly AgentConfigOption[]
  agents: readonly NamedAgent[]
}): SettingLabeler {
  // The fallback comes second, so a name from the main options wins when both lists have the
  // value.
  const lists = [configOptions, fallbackConfigOptions]
  return (field, value) => {
    // The composer's controls call a null setting "Default" too.
    if (value === null && field !== 'speed') return 'Default'
    // Null gets this far only for the speed, whose own label function handles it.
    const text = value ?? ''
    if (field === 'provider') return agents.find(({ id }) => id === value)?.name ?? text
    if (field === 'speed') {
      const tiers = lists.flatMap(list => getSpeedTierOptions(list)?.tiers ?? [])
      return tiers.find(({ id }) => id === normalizeSpeedTier(value))?.name ?? formatSpeedTierLabel(value)
    }
    const category = CATEGORIES[field]
    const options = lists.flatMap(list =>
      listSelectOptions(list.find(option => option.category === category)),
    )
    // Full access and asking first can have other values at each agent, so comparing values as
    // below wouldn't find their names.
    if (field === 'permissionMode') return permissionModeName(text, options)
    const named = category && options.find(option => option.value === value)?.name
    // An unknown model id is shown unchanged, because capitals would alter it. Other values are
    // made readable: "high" becomes "High".
    return named || (field === 'model' ? text : capitalized(text))
  }
}

export type ChosenSettings = Pick<AiSession, SessionSettingField>
/** The settings last chosen for a thread, including those that the agent hasn't applied yet. */
export function chosenSettings(session: PageAiSession): ChosenSettings {
  const pending = (isAiSessionView(session) && session.pendingSettings) || {}
  // `mode` is taken out with the session's mode as its default, so it is handled apart from the
  // fields that an error discards.
  const { appliesAt: _, error, mode = session.mode, ...others } = pending
  const { provider, model, effort, speed, permissionMode } = session
  const held = { provider, model, effort, speed, permissionMode }
  // Later spreads win: pending values replace those of the session, but after an error the
  // session's values stay. A pending `mode` counts in both cases.
  const chosen = { ...held, ...(error ? {} : dropAbsentFields(others)), mode }
  return { ...chosen, speed: normalizeSpeedTier(chosen.speed) }
}

export const pendingSettingFields = (pending: PendingSettings | null | undefined): SessionSettingField[] =>
  pending ? FIELDS.filter(field => pending[field] !== undefined) : []

/** Summarizes the settings that the agent hasn't applied yet, when it will, and why it refused them. */
export function pendingSettingsSummary(
  pending: PendingSettings | null | undefined,
  labeler: SettingLabeler = (_, value) => value ?? '',
): { summary: string; hint: string; refusal: string | null } {
  // A null field is passed on as null, so that the labeler can name the default. Without pending
  // settings the summary is empty.
  const summary = pendingSettingFields(pending)
    .map(field => labeler(field, pending![field] ?? null))
    .join(', ')
  // Used unless the change waits for the next turn. A new provider takes precedence over the other
  // fields.
  const later = pending?.provider ? 'Applies when this thread is idle' : 'Applies when the agent restarts'
  const when = pending?.appliesAt === 'nextTurn' ? 'Applies from the next turn' : later
  // The hint adds its own period, so "Quota reached." gives "Not applied: Quota reached. Applies
  // from the next turn" without a double one.
  const error = pending?.error?.replace(/\.$/, '')
  return { summary, hint: error ? `Not applied: ${error}. ${when}` : when, refusal: error || null }
}
