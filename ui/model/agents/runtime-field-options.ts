/*
 * Builds the option lists for an agent's runtime, effort, speed and account. Effort, speed and
 * account begin with an entry for the default, whose value is a marker that the code reading the
 * select must translate back. A stored choice that is no longer offered is added at the end, so
 * opening a form doesn't lose it.
 */
import { parseAgentProfileId } from '@shared/agent-ids.ts'
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import type { AgentProfile } from '@shared/settings/agent-settings.ts'
import { effortOptions } from '../ai/models/session-settings-view.ts'
import { formatSpeedTierLabel, getSpeedTierOptions, hasOnlyStandardSpeed } from '../ai/models/speed-tiers.ts'
import type { AgentOption } from './agent-options.ts'

export interface FieldOption {
  label: string
  value: string
}
/** The value of "default" in a select, which can't have an empty value. */
export const DEFAULT_CHOICE = '__default__'

/** Adds the chosen value to the list if it is no longer offered. */
function withChosen(
  options: FieldOption[],
  chosen: string | undefined,
  toLabel = (value: string) => value,
): FieldOption[] {
  // An undefined or empty choice counts as known, so no blank entry is added.
  const isKnown = !chosen || options.some(({ value }) => value === chosen)
  return isKnown ? options : [...options, { label: toLabel(chosen), value: chosen }]
}
const startingWith = (label: string, options: FieldOption[]) => [{ label, value: DEFAULT_CHOICE }, ...options]

/**
 * Profiles, which have "#" in their id, are left out because accountOptions lists them separately.
 * This list has no default entry.
 */
export const runtimeOptions = (agents: readonly AgentOption[], chosen: string | undefined): FieldOption[] =>
  withChosen(
    agents.filter(({ value }) => !value.includes('#')).map(({ label, value }) => ({ label, value })),
    chosen,
  )
export const effortFieldOptions = (
  config: readonly AgentConfigOption[],
  chosen: string | undefined,
): FieldOption[] =>
  withChosen(
    startingWith(
      'Default',
      effortOptions(config).map(({ label, value }) => ({ label, value })),
    ),
    chosen,
  )
export function speedFieldOptions(
  config: readonly AgentConfigOption[],
  chosen: string | undefined,
): FieldOption[] {
  const choice = getSpeedTierOptions(config)
  // Without tiers to choose from, a plain "Fast" is offered. A tier without an id is skipped,
  // since the "Standard" entry already stands for having no tier.
  const tiers =
    choice && !hasOnlyStandardSpeed(choice)
      ? choice.tiers.flatMap(({ id, name }) => (id ? [{ label: name, value: id }] : []))
      : [{ label: 'Fast', value: 'fast' }]
  // Only here does an added choice get a formatted label. In the other lists it shows its raw
  // value.
  return withChosen(startingWith('Standard', tiers), chosen, formatSpeedTierLabel)
}
export function accountOptions(
  profiles: readonly AgentProfile[],
  runtime: string | undefined,
  chosen: string | undefined,
): FieldOption[] {
  const own = profiles.flatMap(({ id, name }) => {
    const { base, profile } = parseAgentProfileId(id)
    // The value is the profile part alone, not the full id, so it has meaning only together with
    // the runtime. After a change of runtime, an account of the old one would be appended as an
    // unknown choice.
    return profile && base === runtime ? [{ label: name, value: profile }] : []
  })
  return withChosen(startingWith('Project default', own), chosen)
}
