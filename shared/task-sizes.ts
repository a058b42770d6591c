/*
 * Defines the sizes of tasks and turns stored, untyped data into valid ones. The normalizers don't
 * throw on bad values but drop or limit them, and they return undefined instead of empty results,
 * so that a missing field can follow the general settings. `normalizeTaskSizes` is the main path:
 * it settles ids and shapes of all sizes first, and then the settings of each, because child sizes
 * refer to other sizes. Overrides of projects pass through the same rules for settings, but can't
 * change a label or shape.
 */
import { type AgentSelection, isAiEffortLevel } from './ai-modes.ts'
import { clampRoundedInt, dropAbsentFields, isPlainRecord, trimmedOrAbsent } from './value-coercers.ts'

export const TASK_WORKFLOW_PHASES = ['planning', 'implementation', 'review'] as const
export type TaskWorkflowPhase = (typeof TASK_WORKFLOW_PHASES)[number]
export type TaskStepMode = 'ai' | 'human'
const TASK_SHAPES = ['singleThread', 'threadPerStep', 'workstreams', 'slices'] as const
export type TaskShape = (typeof TASK_SHAPES)[number]

/** Settings for tasks of a size. Missing ones follow the general settings. */
export interface TaskSizeSettings {
  stepModes?: Partial<Record<TaskWorkflowPhase, TaskStepMode>>
  ai?: Partial<Record<TaskWorkflowPhase, AgentSelection>>
  maxReviewIterations?: number
  minWorkstreams?: number
  maxWorkstreams?: number
  reviewFocuses?: string[]
  minSlices?: number
  maxSlices?: number
  childSizes?: string[]
}
export interface TaskSize extends TaskSizeSettings {
  id: string
  label: string
  /** A `TaskShape`. Custom sizes may have other values. */
  shape?: string
}

export const TASK_SIZE_SHAPES: Readonly<Record<string, TaskShape>> = {
  s: 'singleThread',
  m: 'threadPerStep',
  l: 'workstreams',
  xl: 'slices',
}
/**
 * The order of the keys above is the order in which the built-in sizes are listed and inserted.
 */
export const BUILTIN_TASK_SIZE_IDS = Object.keys(TASK_SIZE_SHAPES)
/**
 * A custom size may have an id such as `constructor`, for which a plain lookup would return a
 * property inherited from `Object`.
 */
const builtinShape = (id: string) => (Object.hasOwn(TASK_SIZE_SHAPES, id) ? TASK_SIZE_SHAPES[id] : undefined)
export const TASK_SIZE_LIMITS = {
  maxReviewIterations: [0, 10],
  workstreams: [1, 20],
  slices: [2, 20],
} as const
/** The values of settings that a size doesn't have itself. */
export const TASK_SIZE_DEFAULTS = {
  minWorkstreams: 2,
  maxWorkstreams: 4,
  reviewFocuses: ['correctness and edge cases', 'tests, simplification and file size'],
  minSlices: 2,
  maxSlices: 20,
  childSizes: ['s', 'm'],
} as const
const MAX_RETIRED = 256

type Range = readonly [number, number]

/**
 * Accepts 1 to 24 lower-case letters, digits and hyphens, but no hyphen at the start: `c-1`
 * passes, `XL` and `-a` don't.
 */
export function isValidTaskSizeId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,23}$/.test(value)
}
export function parseTaskShape(value: unknown): TaskShape | undefined {
  return TASK_SHAPES.find(shape => shape === value)
}
export function parseStepMode(value: unknown): TaskStepMode | undefined {
  return value === 'ai' || value === 'human' ? value : undefined
}

/** The accepted value of each phase; undefined when there is none. */
export function mapWorkflowPhases<T>(
  raw: unknown,
  rule: (value: unknown) => T | undefined,
): Partial<Record<TaskWorkflowPhase, T>> | undefined {
  // Anything but a record counts as empty. Only the three known phases are read, so other keys
  // disappear.
  const source = isPlainRecord(raw) ? raw : {}
  const entries = TASK_WORKFLOW_PHASES.flatMap(phase => {
    const value = rule(source[phase])
    return value === undefined ? [] : [[phase, value] as const]
  })
  return entries.length ? (Object.fromEntries(entries) as Partial<Record<TaskWorkflowPhase, T>>) : undefined
}

/**
 * Limits both numbers to the range and then lowers the minimum to the maximum: 9 and 3 become 3
 * and 3. If one is missing, it stays undefined and the other is only limited to the range.
 */
function clampMinMaxPair(min: unknown, max: unknown, range: Range): [number | undefined, number | undefined] {
  const low = clampRoundedInt(min, range)
  const high = clampRoundedInt(max, range)
  return [low !== undefined && high !== undefined ? Math.min(low, high) : low, high]
}

function normalizeReviewFocuses(raw: unknown): string[] | undefined {
  // The text is trimmed before the cut, so leading spaces don't use up the 512 characters. `?? []`
  // lets `flatMap` drop what has no text.
  const texts = (Array.isArray(raw) ? raw : []).flatMap(
    text => trimmedOrAbsent(typeof text === 'string' ? text.trim().slice(0, 512) : text) ?? [],
  )
  // Duplicates go before the limit is applied, so they don't take up any of the 8 places.
  return texts.length ? [...new Set(texts)].slice(0, 8) : undefined
}

type SizeReference = Pick<TaskSize, 'id' | 'shape'>

/**
 * Keeps the ids that sub-tasks may have, in the given order. Sizes with the shape `slices` are
 * excluded, as their tasks would be split again, and so are those with a missing or unknown shape.
 * Ids of sizes that no longer exist drop out as well.
 */
function normalizeChildSizes(raw: unknown, sizes: readonly SizeReference[]): string[] | undefined {
  const allowed = new Set(
    sizes.filter(({ shape }) => shape !== 'slices' && parseTaskShape(shape)).map(({ id }) => id),
  )
  const ids = [...new Set(Array.isArray(raw) ? raw : [])].filter((id): id is string =>
    allowed.has(id as string),
  )
  return ids.length ? ids : undefined
}

function normalizeTaskSizeSettings(raw: unknown, sizes: readonly SizeReference[]): TaskSizeSettings {
  const source = isPlainRecord(raw) ? raw : {}
  const [minWorkstreams, maxWorkstreams] = clampMinMaxPair(
    source.minWorkstreams,
    source.maxWorkstreams,
    TASK_SIZE_LIMITS.workstreams,
  )
  const [minSlices, maxSlices] = clampMinMaxPair(source.minSlices, source.maxSlices, TASK_SIZE_LIMITS.slices)
  return dropAbsentFields({
    stepModes: mapWorkflowPhases(source.stepModes, parseStepMode),
    ai: mapWorkflowPhases(source.ai, normalizeAgentSelection),
    maxReviewIterations: clampRoundedInt(source.maxReviewIterations, TASK_SIZE_LIMITS.maxReviewIterations),
    minWorkstreams,
    maxWorkstreams,
    reviewFocuses: normalizeReviewFocuses(source.reviewFocuses),
    minSlices,
    maxSlices,
    childSizes: normalizeChildSizes(source.childSizes, sizes),
  })
}

/** The valid parts of a selection; undefined when there are none. */
export function normalizeAgentSelection(raw: unknown): AgentSelection | undefined {
  // One valid field is enough: `{ effort: 'low', model: ' ' }` becomes `{ effort: 'low' }`. The
  // effort must be a known level, while the other fields accept any text that isn't blank.
  const { agentId, model, effort, speed } = isPlainRecord(raw) ? raw : {}
  const selection = dropAbsentFields({
    agentId: trimmedOrAbsent(agentId),
    model: trimmedOrAbsent(model),
    effort: isAiEffortLevel(effort) ? effort : undefined,
    speed: trimmedOrAbsent(speed),
  })
  return Object.keys(selection).length ? selection : undefined
}

function normalizeTaskSizeLabel(label: unknown, id: string): string {
  // Spreading splits the text by code points, so the cut after 16 can't halve an emoji. The cut
  // may leave a space at the end, hence the second trim. A blank label becomes the id in capitals.
  const cut = typeof label === 'string' ? [...label.trim()].slice(0, 16).join('').trimEnd() : ''
  return cut || id.toUpperCase()
}

export function defaultTaskSizes(): TaskSize[] {
  return BUILTIN_TASK_SIZE_IDS.map(id => ({ id, label: id.toUpperCase(), shape: TASK_SIZE_SHAPES[id] }))
}

/** All valid sizes without duplicates, in their order. Missing built-in ones are added. */
export function normalizeTaskSizes(raw: unknown): TaskSize[] {
  const sources: Record<string, unknown>[] = []
  // The first entry with an id wins; later ones are ignored, even if they have more settings.
  for (const source of Array.isArray(raw) ? raw : [])
    if (isPlainRecord(source) && isValidTaskSizeId(source.id) && !sources.some(({ id }) => id === source.id))
      sources.push(source)
  // Runs in the built-in order, so each missing size lands at its own index: a stored `[l]`
  // becomes `[s, l]`, `[s, m, l]` and finally `[s, m, l, xl]`. Sizes that are present keep their
  // place.
  for (const [position, size] of defaultTaskSizes().entries())
    if (!sources.some(({ id }) => id === size.id)) sources.splice(position, 0, { ...size })

  // Must be complete before any settings are normalized, because a size may name a later one as
  // its child. It also holds the corrected shapes: an `xl` stored as `singleThread` still counts
  // as `slices`.
  const references = sources.map(source => {
    const id = source.id as string
    // An unknown shape of a custom size is kept as it is; only blank ones are dropped.
    const given = typeof source.shape === 'string' && source.shape.trim() ? source.shape : undefined
    return { id, shape: builtinShape(id) ?? given }
  })
  return sources.map((source, index) => {
    const { id, shape } = references[index]!
    return {
      ...normalizeTaskSizeSettings(source, references),
      id,
      label: normalizeTaskSizeLabel(source.label, id),
      ...(shape && { shape }),
    }
  })
}

export function taskSizesFromSettings(settings: { tasks: { sizes: unknown } }): TaskSize[] {
  return normalizeTaskSizes(settings.tasks.sizes)
}

/** Removed sizes, the latest last, whose names old tasks still show. */
export function normalizeRetiredTaskSizes(raw: unknown, sizes: readonly TaskSize[]): string[] | undefined {
  // A size that exists again under its old id is no longer a removed one.
  const current = new Set([...BUILTIN_TASK_SIZE_IDS, ...sizes.map(({ id }) => id)])
  const retired = new Set<string>()
  for (const id of Array.isArray(raw) ? raw : []) {
    if (!isValidTaskSizeId(id) || current.has(id)) continue
    // Adding an id that a `Set` already has doesn't move it, so it is deleted first to end up
    // last.
    retired.delete(id)
    retired.add(id)
  }
  // Above the limit, the ids that were removed first are dropped.
  return retired.size ? [...retired].slice(-MAX_RETIRED) : undefined
}

export function normalizeTaskSizeOverrides(
  raw: unknown,
  sizes: readonly TaskSize[],
): Record<string, TaskSizeSettings> | undefined {
  const source = isPlainRecord(raw) ? raw : {}
  // Going through the sizes instead of the stored keys drops overrides of sizes that no longer
  // exist.
  const entries = sizes.flatMap(({ id }) => {
    const settings = Object.hasOwn(source, id) ? normalizeTaskSizeSettings(source[id], sizes) : {}
    return Object.keys(settings).length ? [[id, settings] as const] : []
  })
  return entries.length ? Object.fromEntries(entries) : undefined
}

export function taskSizeLabel(id: string | null | undefined, sizes: readonly TaskSize[]): string | null {
  // A removed size has no label any more, so its id is shown in capitals: `c2` becomes `C2`.
  return id ? (sizes.find(size => size.id === id)?.label ?? id.toUpperCase()) : null
}
