import {
  type AgentConfigOption,
  type AgentSelectOption,
  findListedModel,
  listSelectOptions,
} from '@shared/ai/agent-options.ts'

type ConfigOptions = readonly AgentConfigOption[] | null | undefined

const DEFAULT_CONTEXT_TOKENS = { normal: 200_000, extended: 1_000_000 }

export function selectOptionsOf(configOptions: ConfigOptions, category: string): AgentSelectOption[] {
  return listSelectOptions(configOptions?.find(option => option.category === category))
}
export function modelSelectOptions(configOptions: ConfigOptions): AgentSelectOption[] {
  return selectOptionsOf(configOptions, 'model')
}

/**
 * The model that works in a thread. After an update, an agent may no longer list the chosen one, and goes on with another. `gone`
 * is then the name of the chosen one.
 */
export function workingModel(
  model: string | null | undefined,
  configOptions: ConfigOptions,
): { model: string | null; gone: string | null } {
  const option = configOptions?.find(({ category }) => category === 'model')
  if (!model || !listSelectOptions(option).length) return { model: model ?? null, gone: null }
  const listed = findListedModel(option, model)
  return listed ? { model: listed.value, gone: null } : { model: String(option!.currentValue), gone: model }
}

/** Whether the model has an extended context. The default model (`null`) can't be looked up and counts as having one. */
export function supportsExtendedContext(
  model: string | null | undefined,
  configOptions: ConfigOptions,
): boolean {
  if (!model) return true
  return (
    modelSelectOptions(configOptions).find(({ value }) => value === model)?.supportsExtendedContext ?? false
  )
}
export function contextWindowTokens(
  model: string | null | undefined,
  extended: boolean,
  configOptions: ConfigOptions,
): number {
  const declared = model
    ? modelSelectOptions(configOptions).find(({ value }) => value === model)?.maxContextTokens
    : undefined
  if (declared && declared > 0) return declared
  const { normal, extended: large } = DEFAULT_CONTEXT_TOKENS
  return extended && supportsExtendedContext(model, configOptions) ? large : normal
}

/** Returns the id of a stored model. The agent's default model is always null. */
export function normalizeModelId(value: unknown): string | null {
  return typeof value === 'string' && value !== '' && value !== 'default' ? value : null
}
