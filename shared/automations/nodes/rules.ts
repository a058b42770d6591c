/*
 * Rules that turn whatever a graph has stored into a value that a field accepts. They replace bad
 * input with a fallback instead of throwing. Some are rules themselves, others are functions that
 * take a fallback or limits and return the rule.
 */
import { isPlainRecord } from '../../value-coercers.ts'

/** Turns a stored value into a valid one; undefined removes the field. */
export type Rule = (value: unknown) => unknown

const isText = (value: unknown): value is string => typeof value === 'string'
const isFilled = (value: unknown): value is string => isText(value) && value.trim() !== ''
/**
 * Looks only for the opening braces, so a text with `{{` counts even if nothing closes them.
 */
const isTemplate = (value: unknown): value is string => isText(value) && value.includes('{{')
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

export const anyText =
  (fallback = ''): Rule =>
  value =>
    isText(value) ? value : fallback
export const trimmed: Rule = value => (isText(value) ? value.trim() : '')
/**
 * Returns the text untrimmed, unlike the two rules below.
 */
export const filled: Rule = value => (isFilled(value) ? value : null)
export const trimmedOrNull: Rule = value => (isFilled(value) ? value.trim() : null)
export const trimmedOrAbsent: Rule = value => (isFilled(value) ? value.trim() : undefined)
export const identifier =
  (fallback: '' | null = ''): Rule =>
  value =>
    isText(value) && /^[a-z_]\w*$/i.test(value.trim()) ? value.trim() : fallback
/** Uses `name` if the field is missing, but not if it is empty. */
export const namedBy =
  (name: string): Rule =>
  value =>
    value === undefined ? name : identifier()(value)
export const positive: Rule = value => (isNumber(value) && value > 0 ? value : null)
/**
 * Rounds down before it limits. With 1 to 1000, 0.5 becomes 0 and then 1, and 2500 becomes 1000,
 * while the text `50` gives the fallback.
 */
export const clamped =
  (fallback: number, min: number, max: number): Rule =>
  value =>
    isNumber(value) ? Math.min(max, Math.max(min, Math.floor(value))) : fallback
export const yes: Rule = value => value === true
export const unlessNo: Rule = value => value !== false
/**
 * The default fallback applies only to undefined, so an explicit null stays null.
 */
export const oneOf =
  (values: readonly string[], fallback: string | null = values[0]!): Rule =>
  value =>
    isText(value) && values.includes(value) ? value : fallback
export const orTemplate =
  (rule: Rule): Rule =>
  value =>
    isTemplate(value) ? value : rule(value)
export const customScript: Rule = value => {
  const { name, command, cwd } = isPlainRecord(value) ? value : {}
  return { name: trimmed(name), command: trimmed(command), cwd: trimmed(cwd) }
}
