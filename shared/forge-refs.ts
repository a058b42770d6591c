import type { ForgeTerminology } from './pull-requests/forge-accounts.ts'

export const FORGE_KINDS = [
  'github',
  'gitlab',
  'forgejo',
  'gitea',
  'bitbucket',
  'gitee',
  'azure-devops',
] as const
export type ForgeKind = (typeof FORGE_KINDS)[number]

/**
 * A code forge: its kind and its place. That is the host, with its port unless that is the usual one. If the forge shares the host
 * with other programs, the path below which it is installed follows, as in "firm.test/gitlab".
 */
export interface ForgeRef {
  forge: ForgeKind
  instance: string
}
/** The fields as stored in records. Without them a record belongs to the default forge. */
export interface ForgeFields {
  forge?: string | null
  instance?: string | null
}
/** A person's account at a forge. */
export interface ForgeAccountRef {
  forge: string
  instance: string
  login: string
}

interface Forge {
  name: string
  host: string
  /** The forge's command-line client. */
  cli?: string
}
const FORGES = new Map<string, Forge>([
  ['github', { name: 'GitHub', host: 'github.com', cli: 'gh' }],
  ['gitlab', { name: 'GitLab', host: 'gitlab.com', cli: 'glab' }],
  ['forgejo', { name: 'Forgejo', host: 'codeberg.org', cli: 'tea' }],
  ['gitea', { name: 'Gitea', host: 'gitea.com', cli: 'tea' }],
  ['bitbucket', { name: 'Bitbucket', host: 'bitbucket.org' }],
  ['azure-devops', { name: 'Azure DevOps', host: 'dev.azure.com' }],
  ['gitee', { name: 'Gitee', host: 'gitee.com' }],
  ['sourcehut', { name: 'SourceHut', host: 'git.sr.ht', cli: 'hut' }],
  ['tangled', { name: 'Tangled', host: 'tangled.org' }],
])
export const DEFAULT_FORGE_REF: Readonly<ForgeRef> = { forge: 'github', instance: 'github.com' }

export function isKnownForgeKind(value: unknown): value is ForgeKind {
  return FORGE_KINDS.includes(value as ForgeKind)
}
export function resolveForgeRef({ forge, instance }: ForgeFields): { forge: string; instance: string } {
  return { forge: forge ?? DEFAULT_FORGE_REF.forge, instance: instance ?? DEFAULT_FORGE_REF.instance }
}
export function isSameForge(a: ForgeFields, b: ForgeFields): boolean {
  const [first, second] = [resolveForgeRef(a), resolveForgeRef(b)]
  return first.forge === second.forge && first.instance === second.instance
}
export function isDefaultForgeRef(ref: ForgeFields): boolean {
  return isSameForge(ref, DEFAULT_FORGE_REF)
}
/** Fields to add to a command's payload. They are left out for the default forge. */
export function nonDefaultForgeFields(ref: ForgeFields | null | undefined): ForgeFields {
  return !ref || isDefaultForgeRef(ref) ? {} : resolveForgeRef(ref)
}
/** A unique key for an item such as a pull request. */
export function forgeItemKey(
  prefix: string,
  item: ForgeFields & { repoFullName: string; number: number },
): string {
  const { forge, instance } = resolveForgeRef(item)
  const place = isDefaultForgeRef(item) ? '' : `${forge}:${instance}/`
  return `${prefix}:${place}${item.repoFullName}#${item.number}`
}

export function forgeDefaultHost(kind: string): string | null {
  return FORGES.get(kind)?.host ?? null
}
export function isDefaultForgeHost(ref: ForgeFields | null | undefined): boolean {
  const { forge, instance } = resolveForgeRef(ref ?? {})
  return instance === forgeDefaultHost(forge)
}
export function forgeKindName(kind: string): string {
  return FORGES.get(kind)?.name ?? kind
}
export function forgeDisplayName(ref: ForgeFields | null | undefined): string {
  const { forge, instance } = resolveForgeRef(ref ?? {})
  if (forge === 'github' && !isDefaultForgeHost(ref)) return 'GitHub Enterprise'
  if (forge === 'forgejo' && isDefaultForgeHost(ref)) return 'Codeberg'
  return FORGES.get(forge)?.name ?? instance
}
/** Name of the forge's command-line client; null if there is none. */
export function forgeCliName({ forge }: ForgeFields): string | null {
  return FORGES.get(forge ?? '')?.cli ?? null
}

const TERMS: Partial<Record<string, ForgeTerminology>> = {
  gitlab: { pullRequestNoun: 'merge request', pullRequestPrefix: '!', issuePrefix: '#' },
  gitee: { pullRequestPrefix: '!', issuePrefix: '#' },
  'azure-devops': { pullRequestPrefix: '!', issuePrefix: '#' },
}
/** Returns a forge's own term for pull requests, and the prefixes of its numbers. */
export const forgeTerminology = (ref: ForgeFields): ForgeTerminology =>
  TERMS[resolveForgeRef(ref).forge] ?? {}

/** Returns the path of a web address below a forge, or null if it is elsewhere. The address begins with the host. */
export function pathAtForge(forgeRef: ForgeFields, address: string): string | null {
  const place = `${resolveForgeRef(forgeRef).instance}/`
  return address.toLowerCase().startsWith(place.toLowerCase()) ? address.slice(place.length) : null
}
/** Finds the forge of a web address, and the path there. Of several forges at the same host, the innermost is the right one. */
export function findForgeAt<Ref extends ForgeFields>(
  address: string,
  known: readonly Ref[],
): { origin: Ref; path: string } | null {
  const found = known.flatMap(origin => {
    const path = pathAtForge(origin, address)
    return path === null ? [] : [{ origin, path }]
  })
  return found.toSorted((a, b) => a.path.length - b.path.length)[0] ?? null
}

/** Reads the place of a forge as a person or a record names it. Null if it isn't a host, with or without a plain path. */
function parseInstance(text: string): string | null {
  const [, name = '', path = ''] = /^([^\s/@?#\\]+)((?:\/[\w.~-]+)*)$/.exec(text) ?? []
  return URL.canParse(`https://${name}`) ? new URL(`https://${name}`).host + path : null
}
export function normalizeForgeAccountRef(raw: unknown): ForgeAccountRef | null {
  const { forge, instance, login } = (raw ?? {}) as Record<string, unknown>
  if (typeof forge !== 'string' || typeof instance !== 'string' || typeof login !== 'string') return null
  const place = parseInstance(instance)
  return place && login.trim() && forgeCliName({ forge })
    ? { forge, instance: place, login: login.trim() }
    : null
}
export function isSameForgeAccount(a: ForgeAccountRef, b: ForgeAccountRef): boolean {
  return isSameForge(a, b) && a.login === b.login
}
