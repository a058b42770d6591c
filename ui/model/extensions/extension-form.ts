/*
 * Holds the types of a settings form's values and the helpers that read them. Form values are
 * `unknown`, so each helper checks the type at runtime before it uses one. A lookup's value counts
 * as a selection once it is a plain record with a string `id` and a string `label`.
 */
import type { ExtensionFormField, ExtensionLookupDescriptor } from '@shared/extensions/settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export type FormValues = Readonly<Record<string, unknown>>
/** The settings that the form edits. */
export type ExtensionFormContext =
  | { scope: 'global' }
  | { scope: 'account'; accountId?: string }
  | { scope: 'links' }
export interface LookupSelection {
  id: string
  label: string
}
export interface ExtensionFormItem {
  key: string
  values: FormValues
  context?: ExtensionFormContext
  secretScope?: string
}

export function isLookupSelection(value: unknown): value is LookupSelection {
  return isPlainRecord(value) && typeof value.id === 'string' && typeof value.label === 'string'
}
export function lookupSelections(value: unknown): LookupSelection[] {
  // Wrapping the value and flattening one level accepts a single selection and a list alike.
  // Entries that aren't selections are dropped, so null gives an empty list.
  return [value].flat().filter(isLookupSelection)
}
export function lookupPlural({ noun, plural }: ExtensionLookupDescriptor): string {
  return plural ?? `${noun}s`
}
export function isEmptyFormValue(value: unknown): boolean {
  // A string of spaces is empty, but 0 and false are values.
  if (typeof value === 'string') return !value.trim()
  return value === null || value === undefined || (Array.isArray(value) && !value.length)
}

/** Title of a record in a list: its first field with a value. */
export function extensionFormItemTitle(
  fields: readonly ExtensionFormField[],
  values: FormValues,
  otherwise: string,
): string {
  for (const { key, options, secret, type } of fields) {
    const value = values[key]
    if (type === 'string' && !secret && typeof value === 'string' && value.trim()) return value
    // A value that matches no option is shown as it is, and later fields aren't tried.
    if (type === 'enum' && typeof value === 'string')
      return options?.find(option => option.value === value)?.label ?? value
    const chosen = type === 'lookup' ? lookupSelections(value) : []
    if (chosen.length) return chosen.map(({ label }) => label).join(', ')
  }
  return otherwise
}
