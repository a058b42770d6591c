/** What some agents know of a model beside its name; prices as they report them. */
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
  /** Of a model: how much it takes in, and whether more can be asked for. */
  maxContextTokens?: number
  supportsExtendedContext?: boolean
  modelInfo?: AgentModelInfo
  /** Of a permission mode: whether it stands in no list, and whether it lets the agent do anything. */
  hiddenPermissionMode?: boolean
  autoAcceptPermissionMode?: boolean
}
export type AgentSelectOptions =
  | { type: 'ungrouped'; options: AgentSelectOption[] }
  | { type: 'grouped'; groups: { name: string; options: AgentSelectOption[] }[] }

/** Something that an agent lets the person choose for a session. */
export interface AgentConfigOption {
  id: string
  name: string
  description?: string
  /** "model", "mode" and "thought_level" have controls of their own. */
  category: string | null
  /** Absent where the choice is only yes or no. */
  selectOptions?: AgentSelectOptions
  currentValue: string | boolean
  /** What the agent had before we changed it: its own choice. */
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
