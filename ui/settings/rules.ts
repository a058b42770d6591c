import type { SettingsNormalizeContext, SettingsSchemaEntry, SettingsSection } from './schema-engine.ts'
import { trimmedOrNull, clampRoundedInt } from '@shared/value-coercers.ts'

// Constructors for common kinds of schema entries.

type Extra<T> = Omit<Partial<SettingsSchemaEntry<T>>, 'default' | 'section'>

/** True by default. */
export const on = (section: SettingsSection, extra: Extra<boolean> = {}): SettingsSchemaEntry<boolean> => ({
  default: true,
  section,
  normalize: raw => raw !== false,
  ...extra,
})
/** False by default. */
export const off = (section: SettingsSection, extra: Extra<boolean> = {}): SettingsSchemaEntry<boolean> => ({
  default: false,
  section,
  normalize: raw => raw === true,
  ...extra,
})
/** A setting with several values; the first is the default unless another is given. */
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
/** An optional text. */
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
/** An integer, limited to a range. */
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
/** Not normalized, so that the person sees an error for an invalid value. */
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

/** Whether a project's entries are kept. With `keepUnknown` an empty list of projects counts as unknown. */
export function isKeptProject(
  id: string,
  { validProjectIds }: SettingsNormalizeContext,
  keepUnknown: boolean,
): boolean {
  if (!validProjectIds || (keepUnknown && validProjectIds.length === 0)) return true
  return validProjectIds.includes(id)
}
