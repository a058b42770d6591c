/*
 * Works out what one set of extension permissions grants beyond another, and whether a set grants
 * nothing. The comparison is one-way: swapping the arguments yields what was dropped instead of
 * what was added. The result has a value for each list, even the optional ones, so it can go
 * straight into the emptiness check.
 */
import type { ExtensionPermissions, NetworkPermission } from './permissions.ts'

export function isEmptyPermissionSet(set: ExtensionPermissions): boolean {
  return Object.values(set).every(value => value === false || (Array.isArray(value) && !value.length))
}

/**
 * Boolean fields become never, so the union keeps just the names of lists; `-?` keeps undefined
 * out of it.
 */
type Lists = { [K in keyof ExtensionPermissions]-?: ExtensionPermissions[K] extends boolean ? never : K }
type ListName = Exclude<Lists[keyof Lists], 'network'>

/** The parts that identify a permission. Titles and icons may change without a new approval. */
const identities: { [K in ListName]: (entry: NonNullable<ExtensionPermissions[K]>[number]) => string } = {
  // Sorted keys fix the order of properties, so a credential written in another order still
  // matches.
  credentials: one => JSON.stringify(one, Object.keys(one).toSorted()),
  externalLinks: one => one.origin,
  // A new interval makes a new permission: "sync 60" doesn't cover "sync 30".
  schedules: one => `${one.id} ${one.intervalSeconds}`,
  panes: one => one.id,
  railItems: one => `${one.id} ${one.action.kind}`,
  pipelines: one => one.channel,
  commands: one => one.id,
  eventKinds: one => one.id,
}

function networkBeyond(set: readonly NetworkPermission[], other: readonly NetworkPermission[]) {
  // Origin and method must match in the same entry. If GET is known, a request for GET and POST
  // leaves POST.
  const isKnown = (origin: string, method: string) =>
    other.some(one => one.origin === origin && one.methods.includes(method))
  return set
    .map(({ origin, methods }) => ({ origin, methods: methods.filter(method => !isKnown(origin, method)) }))
    .filter(({ methods }) => methods.length)
}

/** The permissions in `set` that aren't in `other`. */
export function permissionsBeyond(
  set: ExtensionPermissions,
  other: ExtensionPermissions | null,
): ExtensionPermissions {
  function rest<K extends ListName>(name: K): NonNullable<ExtensionPermissions[K]> {
    const identity = identities[name] as (entry: unknown) => string
    // Without another set nothing is known, and the whole list is returned.
    const known = new Set((other?.[name] ?? []).map(identity))
    return (set[name] ?? []).filter(entry => !known.has(identity(entry))) as NonNullable<
      ExtensionPermissions[K]
    >
  }
  return {
    network: networkBeyond(set.network, other?.network ?? []),
    credentials: rest('credentials'),
    externalLinks: rest('externalLinks'),
    projects: set.projects && !other?.projects,
    notifications: set.notifications && !other?.notifications,
    background: set.background && !other?.background,
    schedules: rest('schedules'),
    panes: rest('panes'),
    railItems: rest('railItems'),
    pipelines: rest('pipelines'),
    commands: rest('commands'),
    eventKinds: rest('eventKinds'),
  }
}
