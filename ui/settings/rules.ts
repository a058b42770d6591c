import type { SettingsNormalizeContext, SettingsSchemaEntry, SettingsSection } from './schema-engine.ts'
import { trimmedOrNull, clampRoundedInt } from '@shared/value-coercers.ts'

// The usual kinds of settings, each a schema entry made of its default.

type Extra<T> = Omit<Partial<SettingsSchemaEntry<T>>, 'default' | 'section'>

/** On unless it was turned off. */
export const on = (section: SettingsSection, extra: Extra<boolean> = {}): SettingsSchemaEntry<boolean> => ({
  default: true,
  section,
  normalize: raw => raw !== false,
  ...extra,
})
/** Off unless it was turned on. */
export const off = (section: SettingsSection, extra: Extra<boolean> = {}): SettingsSchemaEntry<boolean> => ({
  default: false,
  section,
  normalize: raw => raw === true,
  ...extra,
})
/** One of a few values; the first is the default unless another is named. */
export function choice<const T extends string>(
  section: SettingsSection,
  values: readonly T[],
  fallback: NoInfer<T> = values[0]!,
  extra: Extra<T> = {},
): SettingsSchemaEntry<T> {
  return {
    default: fallback,
    section,
    normalize: raw => values.find(value => value === raw) ?? fallback,
    ...extra,
  }
}
/** A text that may be missing. */
export const text = (
  section: SettingsSection,
  extra: Extra<string | null> = {},
): SettingsSchemaEntry<string | null> => ({
  default: null,
  section,
  normalize: trimmedOrNull,
  submit: trimmedOrNull,
  ...extra,
})
/** A whole number within limits; out of them it is moved to the nearest. */
export const clamped = (
  section: SettingsSection,
  fallback: number,
  min: number,
  max = Infinity,
  extra: Extra<number> = {},
): SettingsSchemaEntry<number> => ({
  default: fallback,
  section,
  normalize: raw => clampRoundedInt(raw, [min, max]) ?? fallback,
  ...extra,
})
/** Kept as it was entered, so that the person is told what is wrong with it. */
export const unchecked = <T>(
  section: SettingsSection,
  fallback: T,
  extra: Extra<T> = {},
): SettingsSchemaEntry<T> => ({
  default: fallback,
  section,
  ...extra,
})
export const texts = (raw: unknown): string[] => [
  ...new Set(
    (Array.isArray(raw) ? raw : []).filter((item): item is string => typeof item === 'string' && item !== ''),
  ),
]

/** Whether entries of this project are kept; with `keepUnknown`, an empty list of projects says nothing. */
export function isKeptProject(
  id: string,
  { validProjectIds }: SettingsNormalizeContext,
  keepUnknown: boolean,
): boolean {
  if (!validProjectIds || (keepUnknown && validProjectIds.length === 0)) return true
  return validProjectIds.includes(id)
}
