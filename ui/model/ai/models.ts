/** One choice that an agent offers for its sessions. */
export interface AgentSelectOption {
  value: string
  name?: string
  maxContextTokens?: number
  supportsExtendedContext?: boolean
  hiddenPermissionMode?: boolean
  autoAcceptPermissionMode?: boolean
}
/** What an agent lets people set for a session; "model" and "mode" are the categories that we read. */
export interface AgentConfigOption {
  category?: string | null
  selectOptions?:
    | { type: 'ungrouped'; options: AgentSelectOption[] }
    | { type: 'grouped'; groups: { options: AgentSelectOption[] }[] }
}

export const DEFAULT_CONTEXT_TOKENS = { normal: 200_000, extended: 1_000_000 }

export function selectOptionsOf(
  configOptions: readonly AgentConfigOption[] | null | undefined,
  category: 'model' | 'mode',
): AgentSelectOption[] {
  const found = configOptions?.find(option => option.category === category)?.selectOptions
  if (!found) return []
  return found.type === 'ungrouped' ? found.options : found.groups.flatMap(({ options }) => options)
}
export function modelSelectOptions(
  configOptions: readonly AgentConfigOption[] | null | undefined,
): AgentSelectOption[] {
  return selectOptionsOf(configOptions, 'model')
}

/** While an agent has not said which models it has, only its default one counts as able. */
export function supportsExtendedContext(
  model: string | null | undefined,
  configOptions: readonly AgentConfigOption[] | null | undefined,
): boolean {
  if (!model) return true
  return (
    modelSelectOptions(configOptions).find(({ value }) => value === model)?.supportsExtendedContext ?? false
  )
}
/** How much a model can keep in mind. */
export function contextWindowTokens(
  model: string | null | undefined,
  extended: boolean,
  configOptions: readonly AgentConfigOption[] | null | undefined,
): number {
  const declared = model
    ? modelSelectOptions(configOptions).find(({ value }) => value === model)?.maxContextTokens
    : undefined
  if (declared && declared > 0) return declared
  const { normal, extended: large } = DEFAULT_CONTEXT_TOKENS
  return extended && supportsExtendedContext(model, configOptions) ? large : normal
}

/** Null leaves the choice to the agent. */
export function normalizeModelId(value: unknown): string | null {
  return typeof value === 'string' && value !== '' && value !== 'default' ? value : null
}
