import type { SettingsNormalizeContext, SettingsSchemaEntry, SettingsSection } from './schema-engine.ts'
import { trimmedOrNull, clampRoundedInt } from '@shared/value-coercers.ts'

// These functions create the schema entries of common kinds of settings.

type Extra<T> = Omit<Partial<SettingsSchemaEntry<T>>, 'default' | 'section'>

/** A setting that is either on or off. It is on by default. */
export const on = (section: SettingsSection, extra: Extra<boolean> = {}): SettingsSchemaEntry<boolean> => ({
  default: true,
  section,
  normalize: raw => raw !== false,
  ...extra,
})
/** A setting that is either on or off. It is off by default. */
export const off = (section: SettingsSection, extra: Extra<boolean> = {}): SettingsSchemaEntry<boolean> => ({
  default: false,
  section,
  normalize: raw => raw === true,
  ...extra,
})
/** A setting with a fixed list of values. The first one is the default, unless another is given. */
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
/** A setting with a text, which may be missing. */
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
/** A setting with an integer. Values outside of the range are replaced by the nearest limit. */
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
/**
 * A setting whose value is stored as it was entered. If the value is invalid, the person sees an error, instead of another value.
 */
export const unchecked = <T>(section: SettingsSection, fallback: T): SettingsSchemaEntry<T> => ({
  default: fallback,
  section,
})
export const texts = (raw: unknown): string[] => [
  ...new Set(
    (Array.isArray(raw) ? raw : []).filter((item): item is string => typeof item === 'string' && item !== ''),
  ),
]

/**
 * Whether the settings of a project are kept, because it still exists. With `keepUnknown`, an empty list of projects means that
 * they aren't known yet.
 */
export function isKeptProject(
  id: string,
  { validProjectIds }: SettingsNormalizeContext,
  keepUnknown: boolean,
): boolean {
  if (!validProjectIds || (keepUnknown && validProjectIds.length === 0)) return true
  return validProjectIds.includes(id)
}
