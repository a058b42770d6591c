/*
 * Turns the package.json of an extension into a checked Manifest, or throws an error with a reason
 * that can be shown. The schemas check each value alone and fill in defaults. Then checkNames
 * compares values with each other and with the files of the package, which a schema can't do. Code
 * that gets a Manifest can therefore rely on its pages being in the package and its references
 * being resolved.
 */
import { prettifyError, z } from 'zod'
import type { ExtensionFormField } from '@shared/extensions/settings.ts'
import { isPlainName, type PackageFiles } from './package-files.ts'

/**
 * Trims before it measures, so a text of blanks has length 0 and is refused.
 */
const text = z.string().trim().min(1).max(200)
/** Ids have no colons, because they are joined with colons to make keys. */
const id = z.string().regex(/^[A-Za-z0-9][\w.-]{0,99}$/)
/**
 * Two parts with one colon between them, such as "set:name".
 */
const icon = z
  .string()
  .regex(/^[a-z0-9-]+:[a-z0-9-]+$/)
  .optional()
/**
 * Only checks the form of the path. That the file exists is checked later by checkNames, which
 * knows the files.
 */
const file = z.string().refine(isPlainName, 'is no path inside the package')
const entry = file.refine(name => /\.html$/i.test(name), 'is no page (.html)')

/**
 * Plain http is accepted for these two host names only, because such requests don't leave the
 * computer.
 */
const isOwnMachine = ({ hostname }: URL) => hostname === 'localhost' || hostname === '127.0.0.1'
const origin = z.string().refine(value => {
  if (!URL.canParse(value)) return false
  const url = new URL(value)
  return (
    url.origin === value && (url.protocol === 'https:' || (url.protocol === 'http:' && isOwnMachine(url)))
  )
}, 'is no origin such as https://example.com')
const methods = z.array(z.enum(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'])).min(1)
/** Leaves out headers of the connection itself, which extensions can't set. */
const header = z
  .string()
  .regex(/^[A-Za-z0-9-]{1,100}$/)
  .refine(name => !/^(?:host|connection|content-length|transfer-encoding|cookie|upgrade)$/i.test(name))

const lookup = z.object({ request: id, noun: text, plural: text.optional() })
/**
 * Assigning to the key "__proto__" of a plain object sets its prototype and stores no value, so no
 * field may have this key.
 */
const fieldKey = id.refine(key => key !== '__proto__')
/**
 * Lazy, because a field refers to itself: lists and groups hold further fields, to any depth. The
 * refinements at the end tie the type to the property that it needs, so an enum without options or
 * a list with an empty item is refused.
 */
const field: z.ZodType<ExtensionFormField> = z.lazy(() =>
  z
    .object({
      key: fieldKey,
      label: text,
      description: z.string().max(1000).optional(),
      type: z.enum(['string', 'number', 'boolean', 'enum', 'lookup', 'list', 'group']),
      required: z.boolean().optional(),
      default: z.json().optional(),
      secret: z.boolean().optional(),
      options: z.array(z.object({ value: z.string(), label: text })).optional(),
      lookup: lookup.optional(),
      multiple: z.boolean().optional(),
      item: z.array(field).optional(),
      max: z.number().int().positive().optional(),
      fields: z.array(field).optional(),
    })
    .refine(({ type, options }) => type !== 'enum' || !!options?.length, 'has no options')
    .refine(one => one.type !== 'lookup' || !!one.lookup, 'has no lookup')
    .refine(({ type, item }) => type !== 'list' || !!item?.length, 'has no item')
    .refine(({ type, fields }) => type !== 'group' || !!fields?.length, 'has no fields'),
)

/**
 * In seconds. A schedule's interval lies between 30 and 7 * 86,400 = 604,800 seconds.
 */
const DAY = 86_400
/**
 * Strict, so an unknown permission is an error and isn't silently dropped. An extension that asks
 * for a right this app doesn't know is refused and doesn't run without it. Each right that is left
 * out becomes false or an empty list.
 */
const permissions = z.strictObject({
  projects: z.boolean().default(false),
  notifications: z.boolean().default(false),
  network: z.array(z.strictObject({ origin, methods })).default([]),
  credentials: z
    .array(
      z.strictObject({
        scope: z.enum(['global', 'account']),
        field: fieldKey,
        origin,
        methods,
        header,
        prefix: z
          .string()
          .regex(/^[\x20-\x7E]{0,100}$/)
          .default(''),
      }),
    )
    .default([]),
  externalLinks: z.array(z.strictObject({ origin })).default([]),
  schedules: z
    .array(
      z.strictObject({
        id,
        intervalSeconds: z
          .number()
          .int()
          .min(30)
          .max(7 * DAY),
      }),
    )
    .default([]),
})

/**
 * The part under "orvo". Unlike in the permissions, unknown keys are dropped here without an
 * error. Where prefault is used, the empty object is itself parsed, so the defaults inside it are
 * filled in as well: without settings, both global and account are empty lists.
 */
const described = z.object({
  title: text,
  minOrvoVersion: z
    .string()
    .regex(/^\d+\.\d+\.\d+$/)
    .default('0.0.0'),
  main: file.optional(),
  permissions: permissions.prefault({}),
  panes: z.array(z.object({ id, title: text, icon, entry })).default([]),
  railItems: z
    .array(
      z
        .object({
          id,
          title: text,
          icon,
          placement: z.enum(['top', 'bottom']).optional(),
          action: z.union([
            z.object({ kind: z.literal('panel') }),
            z.object({ kind: z.literal('command'), command: id }),
          ]),
          entry: entry.optional(),
          tooltip: entry.optional(),
          panel: entry.optional(),
        })
        .refine(({ action, panel }) => action.kind !== 'panel' || !!panel, 'has no panel'),
    )
    .default([]),
  commands: z.array(z.object({ id, title: text, icon })).default([]),
  eventKinds: z.array(z.object({ id, label: text })).default([]),
  settings: z
    .object({ global: z.array(field).default([]), account: z.array(field).default([]) })
    .prefault({}),
  setup: z
    .union([
      z.object({ kind: z.literal('custom'), entry }),
      z.object({
        kind: z.literal('schema'),
        fields: z.array(z.object({ key: fieldKey, scope: z.enum(['global', 'account']) })).min(1),
      }),
    ])
    .optional(),
  links: z.object({ lookup: lookup.optional() }).optional(),
  pipelines: z.array(z.object({ channel: z.enum(['ci', 'cd']) })).default([]),
})

const packageJson = z.object({
  name: z
    .string()
    .max(150)
    .regex(/^(?:@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/),
  version: z
    .string()
    .regex(/^\d+\.\d+\.\d+(?:-[\w.-]+)?(?:\+[\w.-]+)?$/)
    .max(100),
  description: z.string().max(1000).optional(),
  orvo: described,
})

/** Description of a package: its `package.json`, with the fields for Orvo under "orvo". */
export interface Manifest extends z.output<typeof described> {
  extensionId: string
  version: string
  description?: string
}

/**
 * Returns never, so the compiler knows that code after a call has its value. In readManifest, own
 * is a Buffer after the first check.
 */
function refuse(reason: string): never {
  throw new Error(`This package can’t be used. ${reason}`)
}

/** Throws if a file is named that doesn't exist, or if a name is used twice. */
function checkNames(manifest: Manifest, files: PackageFiles): void {
  const { commands, eventKinds, main, panes, permissions: rights, railItems, settings, setup } = manifest
  // Optional pages are undefined in this list, and the search for missing files skips them.
  const entries = [
    main,
    ...panes.map(pane => pane.entry),
    ...railItems.flatMap(item => [item.entry, item.tooltip, item.panel]),
    setup?.kind === 'custom' ? setup.entry : undefined,
  ]
  const missing = entries.find(name => name !== undefined && !files.has(name))
  if (missing) refuse(`It names ${missing}, which it doesn’t hold.`)
  // Names must be unique within each list, but not across them: a pane and a command may share an
  // id, and so may a global and an account setting.
  const lists: Record<string, readonly string[]> = {
    panes: panes.map(one => one.id),
    railItems: railItems.map(one => one.id),
    commands: commands.map(one => one.id),
    eventKinds: eventKinds.map(one => one.id),
    schedules: rights.schedules.map(one => one.id),
    'settings.global': settings.global.map(one => one.key),
    'settings.account': settings.account.map(one => one.key),
  }
  for (const [list, ids] of Object.entries(lists)) {
    // indexOf finds the first place of an id, so a later one differs from its own index. In a, b,
    // a the last one has index 2 but is found at 0.
    const twice = ids.find((one, index) => ids.indexOf(one) !== index)
    if (twice) refuse(`It names ${twice} twice in ${list}.`)
  }
  const command = railItems.flatMap(({ action }) => (action.kind === 'command' ? [action.command] : []))
  const unknown = command.find(one => !lists.commands!.includes(one))
  if (unknown) refuse(`A rail button runs ${unknown}, which is no command of it.`)
  // A credential must point to a setting of the same scope that is a string and marked as secret.
  // Otherwise a value that is shown openly could be sent as a credential.
  for (const { field: key, scope } of rights.credentials)
    if (!settings[scope].some(one => one.key === key && one.type === 'string' && one.secret))
      refuse(`The credential ${key} is no secret among its settings.`)
  // A custom setup names no fields, so there is nothing to compare.
  for (const { key, scope } of setup?.kind === 'schema' ? setup.fields : [])
    if (!settings[scope].some(one => one.key === key))
      refuse(`Its setup asks for ${key}, which is no setting.`)
}

export function readManifest(files: PackageFiles): Manifest {
  const own = files.get('package.json')
  if (!own) refuse('It has no package.json.')
  let raw: unknown
  try {
    raw = JSON.parse(own.toString('utf8'))
  } catch {
    refuse('Its package.json is damaged.')
  }
  // Doesn't throw by itself, so that the problems can be put into the same kind of message as the
  // other refusals.
  const parsed = packageJson.safeParse(raw)
  if (!parsed.success) refuse(prettifyError(parsed.error))
  const { name, version, description, orvo } = parsed.data
  // The description is left out if it is missing or empty.
  const manifest = { ...orvo, extensionId: name, version, ...(description && { description }) }
  checkNames(manifest, files)
  return manifest
}
