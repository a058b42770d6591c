import type {
  SessionConfigOption,
  SessionConfigSelectGroup,
  SessionConfigSelectOption,
  SessionModeState,
} from '@agentclientprotocol/sdk'
import {
  type AgentConfigOption,
  type AgentSelectOption,
  type AgentSelectOptions,
  listSelectOptions,
} from '@shared/ai/agent-options.ts'

/** Older agents list their modes apart from the options; they get an option of this id. */
export const MODE_OPTION_ID = 'session-mode'

const toOption = ({ value, name, description }: SessionConfigSelectOption): AgentSelectOption => ({
  value,
  name,
  ...(description && { description }),
})
function toSelectOptions(
  options: SessionConfigSelectOption[] | SessionConfigSelectGroup[],
): AgentSelectOptions {
  if (options[0] && 'group' in options[0])
    return {
      type: 'grouped',
      groups: (options as SessionConfigSelectGroup[]).map(group => ({
        name: group.name,
        options: group.options.map(toOption),
      })),
    }
  return { type: 'ungrouped', options: (options as SessionConfigSelectOption[]).map(toOption) }
}

export function toConfigOptions(
  options: readonly SessionConfigOption[] | null | undefined,
  modes?: SessionModeState | null,
): AgentConfigOption[] {
  const list = (options ?? []).map((option): AgentConfigOption => ({
    id: option.id,
    name: option.name,
    ...(option.description && { description: option.description }),
    category: option.category ?? null,
    currentValue: option.currentValue,
    ...(option.type === 'select' && { selectOptions: toSelectOptions(option.options) }),
  }))
  if (!modes || list.some(({ category }) => category === 'mode')) return list
  const values = modes.availableModes.map(({ id, name, description }) =>
    toOption({ value: id, name, description }),
  )
  const selectOptions = { type: 'ungrouped', options: values } as const
  return [
    ...list,
    { id: MODE_OPTION_ID, name: 'Mode', category: 'mode', currentValue: modes.currentModeId, selectOptions },
  ]
}

export interface AgentSettings {
  model: string | null
  effort: string | null
  speed: string | null
  mode: 'agent' | 'plan'
  permissionMode: string | null
}

export interface OptionChange {
  option: AgentConfigOption
  value: string | boolean
}

const SPEED_IDS = ['fast', 'fast-mode', 'service_tier', 'service-tier']

/** The options to change, and to what, so that a session works as the person chose. Null leaves it to the agent. */
export function findOptionChanges(
  options: readonly AgentConfigOption[],
  settings: AgentSettings,
): OptionChange[] {
  const mode = settings.mode === 'plan' ? 'plan' : settings.permissionMode
  const wanted: [AgentConfigOption | undefined, string | null][] = [
    [options.find(({ category }) => category === 'model'), settings.model],
    [options.find(({ category }) => category === 'thought_level'), settings.effort],
    [options.find(({ category }) => category === 'mode'), mode],
    [options.find(({ id }) => SPEED_IDS.includes(id.toLowerCase())), settings.speed],
  ]
  return wanted.flatMap(([option, value]): OptionChange[] => {
    if (!option || value === null || String(option.currentValue) === value) return []
    if (!option.selectOptions) return [{ option, value: !['false', 'off', 'standard'].includes(value) }]
    return listSelectOptions(option).some(known => known.value === value) ? [{ option, value }] : []
  })
}
