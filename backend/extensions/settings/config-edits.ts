/*
 * Turns edits of an extension's settings into new settings, and tells what is still missing in
 * them. `readEdit` checks the shape of the arguments, while `applyEdits` checks them against the
 * manifest and the accounts that exist at that point. Nothing is saved here and the given settings
 * aren't changed, so SettingsDrafts can apply the same list of edits again when the stored
 * settings have changed. An edit that doesn't fit throws, and that is how a draft finds out which
 * ones to drop.
 */
import { createHash } from 'node:crypto'
import { z } from 'zod'
import type { DraftEditKind, ExtensionConfig, ExtensionFormField } from '@shared/extensions/settings.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { Manifest } from '../packages/manifest.ts'

/** The settings of an extension, including its secrets. These are listed by account (or "global") and by field. */
export interface WholeConfig extends ExtensionConfig {
  secrets: Record<string, Record<string, string>>
}
export const EMPTY_CONFIG: WholeConfig = { values: {}, secrets: {}, accounts: [], links: [] }

const MAX_ACCOUNTS = 50
const MAX_LINKS = 500
const MAX_VALUES = 262_144

const key = z.string().min(1).max(200)
const secret = z.string().min(1).max(10_000)
const CONTROL_CHARACTER = /[\u0000-\u001F\u007F]/
const name = z.string().trim().min(1).max(200)
/** Checks for the arguments of each edit, because they may come from the extension's own page. */
const given = {
  stageValues: z.object({ scope: key, values: z.record(key, z.json()) }),
  stageSecret: z.object({ scope: key, key, value: secret }),
  clearSecret: z.object({ scope: key, key }),
  createAccount: z.object({ label: name }),
  // Blanks at the end stay while the person types, because another word may follow.
  renameAccount: z.object({ accountId: key, label: key.refine(label => label.trim() !== '') }),
  removeAccount: z.object({ accountId: key }),
  setLinks: z.object({
    projectId: key,
    links: z.array(z.object({ accountId: key, externalId: name, label: name.nullish() })).max(MAX_LINKS),
  }),
}
type Given = { [K in DraftEditKind]: z.output<(typeof given)[K]> }
export type Edit = { [K in DraftEditKind]: { kind: K; id: string; given: Given[K] } }[DraftEditKind]

export function isEditKind(kind: string): kind is DraftEditKind {
  return Object.hasOwn(given, kind)
}
/** Reads an edit. If it adds an account, that gets the given `id`. So the account is the same when the edit is applied again. */
export function readEdit(kind: DraftEditKind, args: unknown, id: string): Edit {
  // Zod drops keys that the schema doesn't name, so a caller may pass an object that also holds
  // `kind` or `draftId`.
  const parsed = given[kind].safeParse(args)
  if (!parsed.success) throw new Error('InvalidArguments')
  return { kind, id, given: parsed.data } as Edit
}

const isSelection = (value: unknown) =>
  isPlainRecord(value) && typeof value.id === 'string' && typeof value.label === 'string'

/**
 * Tells if a value may be staged for a field. Null fits every type, because it clears the field.
 * Apart from that, a secret string field takes nothing here, because secrets are kept apart from
 * the values.
 */
function fits(field: ExtensionFormField, value: unknown): boolean {
  if (value === null) return true
  const areFitting = (fields: readonly ExtensionFormField[] = [], record: unknown) =>
    isPlainRecord(record) &&
    Object.entries(record).every(([name, inner]) => {
      // Unknown names are refused, but an absent field isn't, so a half-filled list item can be
      // staged.
      const known = fields.find(one => one.key === name)
      return !!known && !known.secret && fits(known, inner)
    })
  switch (field.type) {
    case 'string':
      return typeof value === 'string' && !field.secret
    case 'number':
      return Number.isFinite(value)
    case 'boolean':
      return typeof value === 'boolean'
    case 'enum':
      return !!field.options?.some(option => option.value === value)
    case 'lookup':
      return field.multiple ? Array.isArray(value) && value.every(isSelection) : isSelection(value)
    case 'list':
      return (
        Array.isArray(value) &&
        value.length <= (field.max ?? MAX_LINKS) &&
        value.every(item => areFitting(field.item, item))
      )
    case 'group':
      return areFitting(field.fields, value)
  }
}

/**
 * Throws for an account that was removed, so edits to it fail when they are applied again.
 */
function fieldsOf({ settings }: Manifest, scope: string, { accounts }: ExtensionConfig) {
  if (scope === 'global') return settings.global
  if (!accounts.some(({ id }) => id === scope)) throw new Error('This account is no longer there.')
  return settings.account
}
function without<T>(record: Record<string, T>, name: string): Record<string, T> {
  const { [name]: _, ...rest } = record
  return rest
}

/**
 * Returns the id of a link between a project and a record of the extension. It is always the same, so that reports still belong
 * to the link after it was made anew.
 */
function linkIdOf(projectId: string, accountId: string, externalId: string): string {
  // The JSON text keeps the parts apart. Simply joined, 'ab' and 'c' would give the same id as 'a'
  // and 'bc'.
  return createHash('sha256')
    .update(JSON.stringify([projectId, accountId, externalId]))
    .digest('hex')
    .slice(0, 24)
}

function applyEdit(config: WholeConfig, { given: args, id, kind }: Edit, manifest: Manifest): WholeConfig {
  const { accounts, links, secrets, values } = config
  switch (kind) {
    case 'stageValues': {
      const fields = fieldsOf(manifest, args.scope, config)
      const next = { ...values[args.scope] }
      for (const [name, value] of Object.entries(args.values)) {
        const field = fields.find(one => one.key === name)
        if (!field || !fits(field, value)) throw new Error(`${field?.label ?? name} can’t be set to this.`)
        // Null removes the stored value, so `findMissing` falls back to the field's default.
        if (value === null) delete next[name]
        else next[name] = value
      }
      const all = { ...values, [args.scope]: next }
      if (JSON.stringify(all).length > MAX_VALUES) throw new Error('These settings are too large.')
      return { ...config, values: all }
    }
    case 'stageSecret':
    case 'clearSecret': {
      const field = fieldsOf(manifest, args.scope, config).find(one => one.key === args.key)
      if (!field?.secret) throw new Error(`${args.key} is no secret.`)
      // Secrets are sent in a header, which can't contain line breaks.
      if ('value' in args && CONTROL_CHARACTER.test(args.value))
        throw new Error(`${field.label} can’t hold tabs or line breaks.`)
      // Clearing the last secret leaves an empty record here, which ConfigStore leaves out when it
      // writes.
      const rest = without(secrets[args.scope] ?? {}, args.key)
      const own = 'value' in args ? { ...rest, [args.key]: args.value } : rest
      return { ...config, secrets: { ...secrets, [args.scope]: own } }
    }
    case 'createAccount':
      if (accounts.length >= MAX_ACCOUNTS) throw new Error('There are too many accounts.')
      // The id comes from the edit, so later edits in the same list can already use it as their
      // scope.
      return { ...config, accounts: [...accounts, { id, label: args.label }] }
    case 'renameAccount':
      return {
        ...config,
        accounts: accounts.map(one => (one.id === args.accountId ? { ...one, label: args.label } : one)),
      }
    case 'removeAccount':
      return {
        values: without(values, args.accountId),
        secrets: without(secrets, args.accountId),
        accounts: accounts.filter(one => one.id !== args.accountId),
        links: links.filter(link => link.accountId !== args.accountId),
      }
    case 'setLinks': {
      const { projectId } = args
      // Keyed by link id, so the same record given twice becomes one link, with the label given
      // last. Links to accounts that don't exist are left out without an error.
      const own = new Map(
        args.links
          .filter(({ accountId }) => accounts.some(one => one.id === accountId))
          .map(({ accountId, externalId, label }) => {
            const linkId = linkIdOf(projectId, accountId, externalId)
            return [linkId, { linkId, projectId, accountId, externalId, label: label ?? null }]
          }),
      )
      const others = links.filter(link => link.projectId !== projectId)
      // The project's links stay where its first one was. The links before that one belong to
      // other projects, so its index is also right in `others`. For links of the projects A, B, B,
      // C and an edit of B, `at` is 1 and `others` holds A, C, so the new ones go between them. A
      // project without links gets them at the end.
      const at = links.findIndex(link => link.projectId === projectId)
      return { ...config, links: others.toSpliced(at < 0 ? others.length : at, 0, ...own.values()) }
    }
  }
}
export function applyEdits(config: WholeConfig, edits: readonly Edit[], manifest: Manifest): WholeConfig {
  return edits.reduce((before, edit) => applyEdit(before, edit, manifest), config)
}

/**
 * False and 0 count as filled in.
 */
const isEmpty = (value: unknown) =>
  value === null ||
  value === undefined ||
  (typeof value === 'string' && !value.trim()) ||
  (Array.isArray(value) && !value.length)

/** Returns the name of the first required field that is empty. Null if nothing is missing. */
export function findMissing({ settings }: Manifest, config: WholeConfig): string | null {
  // A default counts as filled in if no value is stored. A stored blank text doesn't fall back to
  // it, because `??` only replaces null and undefined.
  const missingIn = (scope: string, fields: readonly ExtensionFormField[]) =>
    fields.find(
      ({ default: preset, key: name, required, secret }) =>
        required && isEmpty((secret ? config.secrets : config.values)[scope]?.[name] ?? preset),
    )?.label
  const missing = missingIn('global', settings.global)
  if (missing) return missing
  // Without accounts, the check of each account below would find nothing, although the extension
  // requires account fields.
  if (!config.accounts.length && settings.account.some(({ required }) => required)) return 'An account'
  return config.accounts.map(({ id }) => missingIn(id, settings.account)).find(Boolean) ?? null
}
