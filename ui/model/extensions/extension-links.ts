/*
 * Converts project links to form values and back. `linkFields` describes the form, `linkValues`
 * fills it from an existing link, and `readLink` builds a link from the edited values. With a
 * lookup the form has a single `target` field, and without one it has text fields for the ID and
 * the label. `readLink` must therefore get a `hasLookup` that matches the fields shown.
 */
import type {
  ExtensionFormField,
  ExtensionLookupDescriptor,
  ExtensionProjectLink,
  ExtensionSettingsDraft,
} from '@shared/extensions/settings.ts'
import { trimmedText } from '@shared/value-coercers.ts'
import { type FormValues, isLookupSelection } from './extension-form.ts'

type NewLink = Pick<ExtensionProjectLink, 'accountId' | 'externalId' | 'label'>

export function linkFields(
  { config, projects }: ExtensionSettingsDraft,
  lookup: ExtensionLookupDescriptor | undefined,
): ExtensionFormField[] {
  const options = (list: readonly { id: string }[], labelOf: (id: string) => string) =>
    list.map(({ id }) => ({ value: id, label: labelOf(id) }))
  // `options` passes only ids taken from this same list, so the search succeeds and `!` holds.
  const projectName = (id: string) => projects.find(project => project.id === id)!.name
  const accountLabel = (id: string) => config.accounts.find(account => account.id === id)!.label
  return [
    {
      key: 'projectId',
      label: 'Project',
      type: 'enum',
      required: true,
      options: options(projects, projectName),
    },
    {
      key: 'accountId',
      label: 'Account',
      type: 'enum',
      required: true,
      options: options(config.accounts, accountLabel),
    },
    ...(lookup
      ? [{ key: 'target', label: lookup.noun, type: 'lookup' as const, required: true, lookup }]
      : [
          { key: 'externalId', label: 'Provider ID', type: 'string' as const, required: true },
          { key: 'label', label: 'Label', type: 'string' as const },
        ]),
  ]
}
export function linkValues({ accountId, externalId, label, projectId }: ExtensionProjectLink): FormValues {
  // Fills `target` as well as the two text fields, so the values suit both variants of the form. A
  // link without a label shows its ID in the lookup but leaves the label field empty.
  return {
    projectId,
    accountId,
    target: { id: externalId, label: label ?? externalId },
    externalId,
    label: label ?? '',
  }
}
/** Reads a link from the form; null while a required value is missing. */
export function readLink(
  { accountId, externalId, label, projectId, target }: FormValues,
  hasLookup: boolean,
): { projectId: string; link: NewLink } | null {
  const chosen = isLookupSelection(target) ? target : null
  const id = hasLookup ? chosen?.id : trimmedText(externalId)
  if (typeof projectId !== 'string' || typeof accountId !== 'string' || !id) return null
  // The check above has ensured an `id`, so `chosen` can't be null when there is a lookup.
  const name = hasLookup ? chosen!.label : trimmedText(label)
  return { projectId, link: { accountId, externalId: id, label: name || null } }
}
