/** Details of a model that some agents report, with prices as they give them. */
export interface AgentModelInfo {
  provider?: string
  reasoning?: boolean
  inputPrice?: number
  outputPrice?: number
}
export interface AgentSelectOption {
  value: string
  name: string
  description?: string
  /** For models: the size of the context, and whether a larger one can be chosen. */
  maxContextTokens?: number
  supportsExtendedContext?: boolean
  modelInfo?: AgentModelInfo
  /** For permission modes: whether it is hidden in lists, and whether the agent never asks in it. */
  hiddenPermissionMode?: boolean
  autoAcceptPermissionMode?: boolean
  /** For permission modes: true for the agent's own mode that `ASKS_FIRST` stands for. */
  asksFirst?: true
}
export type AgentSelectOptions =
  | { type: 'ungrouped'; options: AgentSelectOption[] }
  | { type: 'grouped'; groups: { name: string; options: AgentSelectOption[] }[] }

export interface AgentConfigOption {
  id: string
  name: string
  description?: string
  /** "model", "mode" and "thought_level" have their own controls. */
  category: string | null
  /** Missing for options that are only on or off. */
  selectOptions?: AgentSelectOptions
  currentValue: string | boolean
  /** The agent's own value, before Orvo changed it. */
  defaultValue?: string | boolean
}
export interface AvailableCommand {
  name: string
  description: string
  hint?: string
}

export function listSelectOptions(option: AgentConfigOption | undefined): AgentSelectOption[] {
  const found = option?.selectOptions
  if (!found) return []
  return found.type === 'ungrouped' ? found.options : found.groups.flatMap(({ options }) => options)
}
/** Finds a model among those that an agent lists, by its id or by the name that people see, as the assistant may use it. */
export function findListedModel(
  option: AgentConfigOption | undefined,
  model: string | null | undefined,
): AgentSelectOption | undefined {
  const list = listSelectOptions(option)
  const named = model?.toLowerCase()
  return list.find(({ value }) => value === model) ?? list.find(({ name }) => name.toLowerCase() === named)
}
