/*
 * Turns the model options of an agent into entries and expands entries into rows for a palette.
 * Each option is parsed into provider, model id and reasoning level, and options that agree in
 * provider and model id are merged into one entry that keeps the levels as variants. The rows undo
 * this merge, with one row for each value that can be selected. The formatters for context size
 * and price return null when there is nothing to show.
 */
import type { AgentConfigOption, AgentSelectOption } from '@shared/ai/agent-options.ts'
import { modelSelectOptions } from './models.ts'

/** Reasoning levels that some agents list as separate models, such as "gpt-5/high". */
const REASONING_VARIANTS: readonly string[] = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max']

export interface ModelEntry {
  /** The value that selects the model in the agent's options. */
  value: string
  name: string
  /**
   * Null when the option names no provider. The model id alone then identifies the entry.
   */
  provider: string | null
  providerLabel: string | null
  modelId: string
  reasoning: boolean
  /**
   * Null means that the option has no price, which `formatModelPrice` keeps apart from a price of
   * 0 as long as both prices are null.
   */
  inputPrice: number | null
  outputPrice: number | null
  description: string | null
  contextTokens: number | null
  /**
   * In the order in which the agent lists the levels; empty for a model without them.
   */
  variants: { variant: string; value: string }[]
  /**
   * The option that `value`, the prices and the other base fields come from. It changes together
   * with them when a plain option follows one with a level.
   */
  option: AgentSelectOption
}

export interface ModelPaletteRow {
  key: string
  agentId: string
  agentLabel: string
  value: string
  variant: string | null
  name: string
  /** Path of agent, provider and model, such as "Codex/openai/gpt-5". */
  label: string
  entry: ModelEntry
}

/**
 * "openai/gpt-5/high" gives the provider "openai", the model "gpt-5" and the level "high". A value
 * without a slash gives null, so that the caller falls back to the whole value.
 */
function parseProviderModelValue(
  value: string,
): { provider: string; modelId: string; variant: string | null } | null {
  const parts = value.split('/')
  if (parts.length < 2) return null
  const last = parts.at(-1)!
  // A level needs three parts, so "openai/high" is still a model named "high". An unknown ending
  // stays in the id: "router/qwen/large" becomes the model "qwen/large".
  const variant = parts.length > 2 && REASONING_VARIANTS.includes(last) ? last : null
  const [provider, ...model] = variant === null ? parts : parts.slice(0, -1)
  return { provider: provider!, modelId: model.join('/'), variant }
}

/** Splits "OpenAI/GPT-5 (high)" into provider and name. The reasoning level is cut off. */
function splitProviderLabel(text: string, variant: string | null): { label: string | null; name: string } {
  const slash = text.indexOf('/')
  // A text that has no slash, or starts with one, has no provider label and is kept whole as the
  // name.
  const label = slash > 0 ? text.slice(0, slash).trim() : null
  const name = slash > 0 ? text.slice(slash + 1).trim() : text
  const ending = `(${variant})`
  // Case is ignored because the value may end in "high" while the name ends in "(High)".
  const hasEnding = variant !== null && name.toLowerCase().endsWith(ending.toLowerCase())
  return { label, name: hasEnding ? name.slice(0, -ending.length).trimEnd() : name }
}

interface ParsedOption {
  provider: string | null
  providerLabel: string | null
  modelId: string
  name: string
  variant: string | null
}
function parseOption(agentId: string, { modelInfo, name, value }: AgentSelectOption): ParsedOption {
  // The result when nothing can be split off: the whole value is the model id.
  const plain = { provider: null, providerLabel: null, modelId: value, name, variant: null }
  const slash = value.indexOf('/')
  if (agentId === 'opencode') {
    const parsed = parseProviderModelValue(value)
    if (parsed) {
      const { label, name: shortName } = splitProviderLabel(name, parsed.variant)
      return { ...parsed, providerLabel: label, name: shortName }
    }
  } else if (agentId === 'omp' && slash > 0)
    return { ...plain, provider: value.slice(0, slash), modelId: value.slice(slash + 1) }
  // An opencode value without a slash ends up here too. `||` also turns an empty provider into
  // null, which the keys and labels rely on.
  return { ...plain, provider: modelInfo?.provider || null }
}

/** Fields taken from the option without a reasoning level, or from the first one if there is none. */
const baseFields = (option: AgentSelectOption) => ({
  value: option.value,
  option,
  description: option.description?.trim() || null,
  contextTokens: option.maxContextTokens ?? null,
  reasoning: option.modelInfo?.reasoning ?? false,
  inputPrice: option.modelInfo?.inputPrice ?? null,
  outputPrice: option.modelInfo?.outputPrice ?? null,
})

/** The models that an agent offers. Options that differ only in the reasoning level become one entry. */
export function collectModelEntries(
  agentId: string,
  configOptions: readonly AgentConfigOption[] | null | undefined,
): ModelEntry[] {
  const entries = new Map<string, ModelEntry>()
  for (const option of modelSelectOptions(configOptions)) {
    const { modelId, name, provider, providerLabel, variant } = parseOption(agentId, option)
    // The provider is part of the key, so that models with the same id from two providers stay
    // apart.
    const key = provider === null ? modelId : `${provider}/${modelId}`
    const variants = variant === null ? [] : [{ variant, value: option.value }]
    const known = entries.get(key)
    // The first option creates the entry and later levels are added to it. A plain option replaces
    // the base fields only while they still come from a level: after low, high and plain, `value`
    // has changed from "openai/gpt-5/low" to "openai/gpt-5". A second plain option changes
    // nothing.
    if (!known)
      entries.set(key, {
        name,
        provider,
        providerLabel: providerLabel ?? provider,
        modelId,
        variants,
        ...baseFields(option),
      })
    else if (variants.length) known.variants.push(...variants)
    else if (isVariant(known, known.value)) Object.assign(known, baseFields(option))
  }
  // A Map keeps the order of insertion, so a model stays where its first option was, even if its
  // base fields were replaced later.
  return [...entries.values()]
}
/**
 * True for an entry's own value only if no plain option was found, since the base fields then
 * still belong to a level.
 */
const isVariant = ({ variants }: ModelEntry, value: string) => variants.some(one => one.value === value)

/** A row for the model without a reasoning level, if the agent offers that, then one for each level. */
export function modelEntryRows(agentId: string, agentLabel: string, entry: ModelEntry): ModelPaletteRow[] {
  const choices = [
    ...(isVariant(entry, entry.value) ? [] : [{ variant: null, value: entry.value }]),
    ...entry.variants,
  ]
  return choices.map(({ value, variant }) => {
    const suffix = variant === null ? '' : ` (${variant})`
    const name = entry.name + suffix
    // With a provider the path shows ids, not the display name: "openai/gpt-5 (high)" although the
    // name is "GPT-5 (high)".
    const path = entry.provider === null ? name : `${entry.provider}/${entry.modelId}${suffix}`
    return {
      key: `${agentId}:${value}`,
      agentId,
      agentLabel,
      value,
      variant,
      name,
      label: `${agentLabel}/${path}`,
      entry,
    }
  })
}

export function formatContextTokens(count: number | null | undefined): string | null {
  if (!count || count <= 0) return null
  if (count < 1e6) return `${Math.round(count / 1e3)}k`
  const millions = count / 1e6
  // `Number` drops a trailing ".0", so 1,000,000 gives "1m" and 1,500,000 gives "1.5m". From ten
  // million on, only whole millions are shown: 10,500,000 gives "11m".
  return `${millions >= 10 ? Math.round(millions) : Number(millions.toFixed(1))}m`
}
/** Prices for input and output tokens, such as "$3/15". */
export function formatModelPrice({
  inputPrice,
  outputPrice,
}: Pick<ModelEntry, 'inputPrice' | 'outputPrice'>): string | null {
  if (inputPrice === null && outputPrice === null) return null
  // Two nulls have already returned, so at least one price is known here. A null beside a 0 counts
  // as 0.
  if (!inputPrice && !outputPrice) return 'free'
  // `Number` turns the exponent form back into digits: 1234 becomes "1.23e+3" and then 1230.
  const short = (price: number | null) => Number((price ?? 0).toPrecision(3))
  return `$${short(inputPrice)}/${short(outputPrice)}`
}
