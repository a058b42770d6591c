/*
 * Maps the settings of one agent purpose to the items and values of its select fields. Reads and
 * writes go through the setting keys that the purpose names, so one composable serves purposes
 * with different keys. The stored provider decides the rest: it is null, the ID of a runtime, or
 * "agent:" plus the ID of a custom agent. The choice of agent also resets settings that depend on
 * it, and the states tell the fields whether a value is set, off or inherited.
 */
import { normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { AI_EFFORT_LEVELS, DEFAULT_AI_EFFORT } from '@shared/ai-modes.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed, type ComputedRef, type WritableComputedRef } from 'vue'
import { useAgentConfigOptions } from '@/components/AiPane/Settings/useAgentConfigOptions.ts'
import { useAgentOptions } from '@/components/AiPane/Settings/useAgentOptions.ts'
import {
  formatSpeedTierLabel,
  getSpeedTierOptions,
  hasOnlyStandardSpeed,
} from '@/model/ai/models/speed-tiers.ts'
import type { AgentPurpose } from '@/settings/agent-purposes.ts'
import { useAgentDefinitions } from '@/store/agents/agent-definitions.ts'
import type { Velmora } from '@/store/store-slices.ts'

/** Value of the menu items "Off" and "Default". The setting itself is null then. */
export const NO_AGENT_CHOICE = '__none__'
const STANDARD_SPEED = 'standard'
const DEFAULT_SPEED_TIERS = [
  { label: 'Standard', value: STANDARD_SPEED },
  { label: 'Fast', value: 'fast' },
]
const EFFORT_CHOICES = AI_EFFORT_LEVELS.map(({ label, value }) => ({ label, value: value as string }))

export interface ChoiceItem {
  label: string
  value: string
  type?: 'label'
  disabled?: boolean
}
/**
 * "override" means that a value is chosen here, "off" that the purpose doesn't run, and "default"
 * that nothing is stored and another value applies.
 */
type ChoiceState = 'override' | 'off' | 'default'

export interface AgentPurposeChoice {
  agentItems: ComputedRef<ChoiceItem[]>
  agentValue: WritableComputedRef<string>
  agentState: ComputedRef<ChoiceState>
  agentUnavailable: ComputedRef<boolean>
  isPersonaSelected: ComputedRef<boolean>
  taskAgent: (value: string | undefined) => AgentDefinition | undefined
  fromAgent: ComputedRef<string>
  providerValue: ComputedRef<string | null>
  modelValue: WritableComputedRef<string | null>
  modelState: ComputedRef<ChoiceState>
  modelDefaultLabel: ComputedRef<string>
  modelDisabled: ComputedRef<boolean>
  effortItems: readonly ChoiceItem[]
  effortValue: WritableComputedRef<string>
  speedItems: ComputedRef<ChoiceItem[]>
  speedValue: WritableComputedRef<string>
}

export function useAgentPurposeChoice({
  definition,
  formState,
  runner,
  update,
}: {
  /**
   * Passed as functions so that the computed values below follow a change of purpose or form.
   */
  definition: () => AgentPurpose
  formState: () => AppSettings
  runner: Pick<Velmora, 'probeAgentConfigOptions' | 'state'>
  update: (key: keyof AppSettings, value: string | null) => void
}): AgentPurposeChoice {
  const definitions = useAgentDefinitions()
  const options = useAgentOptions(formState, runner.state)
  // A key the purpose doesn't have, an unset value and an empty string all read as null.
  const read = (key: keyof AppSettings | undefined) => ((key && formState()[key]) || null) as string | null
  // Does nothing if the purpose lacks the key, so callers needn't check which settings it has.
  const write = (key: keyof AppSettings | undefined, value: string | null) => key && update(key, value)

  // Null for a purpose that requires an agent; its list then has no entry for "no choice".
  const none = computed(() => {
    const { agentMode } = definition()
    if (agentMode === 'required') return null
    return { label: agentMode === 'optional-off' ? 'Off' : 'Default', value: NO_AGENT_CHOICE }
  })
  const providerValue = computed(() => read(definition().providerKey))
  // The prefix counts only where the purpose allows agents. Elsewhere the stored value is treated
  // as a runtime ID.
  const isPersonaSelected = computed(
    () => definition().allowsAgents && !!providerValue.value?.startsWith('agent:'),
  )
  const taskAgent = (value: string | undefined) =>
    definitions.agents.find(({ id }) => `agent:${id}` === value)
  const selectedAgent = computed(() =>
    isPersonaSelected.value ? taskAgent(providerValue.value ?? undefined) : undefined,
  )
  // Null for a custom agent, since its value is not a runtime ID that config options could be
  // looked up with.
  const runtime = computed(() => (isPersonaSelected.value ? null : providerValue.value))
  useAgentConfigOptions(() => runtime.value, runner)

  /** Whether the selected agent's file was deleted. Another agent must then be chosen. */
  const isGone = computed(() => isPersonaSelected.value && definitions.loaded && !selectedAgent.value)
  // Custom agents below the runtimes, under a heading of their own.
  const personas = computed((): ChoiceItem[] => {
    if (!definition().allowsAgents) return []
    // A disabled agent is listed only while it is the current choice, so the field can still show
    // its name. It can't be picked again after a change.
    const own = definitions.agents.filter(
      ({ enabled, id, source }) => source !== 'builtin' && (enabled || `agent:${id}` === providerValue.value),
    )
    // Keeps the stored value in the list after its agent is gone; the field would otherwise have
    // no item for it.
    const deletedItems: ChoiceItem[] = isGone.value
      ? [{ label: 'Deleted agent', value: providerValue.value!, disabled: true }]
      : []
    // Avoids a heading with nothing below it.
    if (!own.length && !deletedItems.length) return []
    return [
      { type: 'label', label: 'Agents', value: '' },
      ...own.map(({ enabled, id, name }) => ({ label: name, value: `agent:${id}`, disabled: !enabled })),
      ...deletedItems,
    ]
  })
  const agentState = computed((): ChoiceState => {
    // A purpose that requires an agent counts as "override" even while nothing is stored, because
    // there is no default to fall back to.
    if (providerValue.value !== null || !none.value) return 'override'
    return definition().agentMode === 'optional-off' ? 'off' : 'default'
  })
  const speedValue = computed({
    get: () => normalizeSpeedTier(read(definition().speedKey)) ?? STANDARD_SPEED,
    set: value => write(definition().speedKey, normalizeSpeedTier(value)),
  })

  return {
    agentItems: computed(() => [
      ...(none.value ? [none.value] : []),
      ...options.value.map(({ label, value }) => ({ label, value })),
      ...personas.value,
    ]),
    agentValue: computed({
      // Falls back to the "no choice" entry, or to an empty string if an agent is required but
      // none is stored.
      get: () => providerValue.value ?? none.value?.value ?? '',
      set(value) {
        const { effortKey, modelKey, providerKey, speedKey } = definition()
        write(providerKey, value === NO_AGENT_CHOICE ? null : value)
        // The model was chosen for the previous agent, so each change of agent clears it.
        write(modelKey, null)
        // A runtime keeps the stored effort and speed. For a custom agent both are cleared too:
        // going from a runtime with a model, effort and speed to "agent:x" leaves only the
        // provider set.
        if (!value.startsWith('agent:')) return
        write(effortKey, null)
        write(speedKey, null)
      },
    }),
    agentState,
    agentUnavailable: computed(
      () =>
        isGone.value ||
        selectedAgent.value?.enabled === false ||
        options.value.some(({ unavailable, value }) => unavailable && value === providerValue.value),
    ),
    isPersonaSelected,
    taskAgent,
    fromAgent: computed(() =>
      selectedAgent.value?.model ? `From agent · ${selectedAgent.value.model}` : 'From agent · Default',
    ),
    providerValue,
    modelValue: computed({
      get: () => read(definition().modelKey),
      set: value => write(definition().modelKey, value),
    }),
    modelState: computed(() => {
      // "Off" wins over a stored model, since the purpose doesn't run.
      if (agentState.value === 'off') return 'off'
      return read(definition().modelKey) === null ? 'default' : 'override'
    }),
    modelDefaultLabel: computed(() => (agentState.value === 'off' ? 'Off' : 'Default')),
    modelDisabled: computed(() => providerValue.value === null),
    effortItems: EFFORT_CHOICES,
    effortValue: computed({
      // The default effort is stored as null and read back as the default, so choosing it removes
      // the override.
      get: () => read(definition().effortKey) ?? DEFAULT_AI_EFFORT,
      set: value => write(definition().effortKey, value === DEFAULT_AI_EFFORT ? null : value),
    }),
    speedValue,
    speedItems: computed(() => {
      // With no runtime chosen, the speeds are those of the app's default provider. If its options
      // aren't loaded, the list falls back to "Standard" and "Fast".
      const agentId = runtime.value ?? formState().defaultAiProvider
      const choice = getSpeedTierOptions(runner.state.agentConfigOptions[agentId] ?? [])
      const items =
        choice && !hasOnlyStandardSpeed(choice)
          ? choice.tiers.map(({ id, name }) => ({ label: name, value: id ?? STANDARD_SPEED }))
          : DEFAULT_SPEED_TIERS
      const { value } = speedValue
      // A stored speed that the current agent doesn't offer is added at the end. With the items
      // "standard" and "fast" and a stored "x", the list gets a third item for "x", so the field
      // isn't blank.
      const isKnown = items.some(item => item.value === value)
      return isKnown ? items : [...items, { label: formatSpeedTierLabel(value), value }]
    }),
  }
}
