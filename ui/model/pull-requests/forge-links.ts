/*
 * Builds the addresses of forge pages by filling placeholders in templates, completes relative
 * upload addresses for GitLab and picks an icon for a forge. A known forge uses only its own
 * templates, so a kind of page it lacks gives null and not a GitHub address.
 */
import {
  DEFAULT_FORGE_REF,
  type ForgeFields,
  isDefaultForgeHost,
  resolveForgeRef,
} from '@shared/forge-refs.ts'
import type { ForgeCapabilities, ForgeLinkKind, ForgeLinks } from '@shared/pull-requests/forge-accounts.ts'

/**
 * The braces have no dollar sign, so they stay in the text as placeholders.
 */
const HOME = `https://${DEFAULT_FORGE_REF.instance}/{owner}/{name}`
const DEFAULT_LINKS: Required<ForgeLinks> = {
  repo: HOME,
  issue: `${HOME}/issues/{number}`,
  pullRequest: `${HOME}/pull/{number}`,
  commit: `${HOME}/commit/{sha}`,
}
type Links = Pick<ForgeCapabilities, 'links'> | null | undefined

/** The forge's own template, or GitHub's while the forge isn't known. */
const templateOf = (forge: Links, kind: ForgeLinkKind) => (forge ? forge.links : DEFAULT_LINKS)[kind]

/** The URL of a page of the forge; null if the forge has no such page. */
export function buildForgeLink(
  forge: Links,
  kind: ForgeLinkKind,
  { number, repoFullName, sha }: { repoFullName: string; number?: number; sha?: string },
): string | null {
  // Splits at the last slash, so "group/sub/tool" has the owner "group/sub" and the name "tool".
  // Without a slash the index is -1, and the maximum below keeps the owner empty.
  const slash = repoFullName.lastIndexOf('/')
  const values: Record<string, string> = {
    owner: repoFullName.slice(0, Math.max(0, slash)),
    name: repoFullName.slice(slash + 1),
    number: String(number ?? ''),
    sha: sha ?? '',
  }
  // A replacer function inserts values literally, even if they contain a dollar sign.
  return templateOf(forge, kind)?.replace(/\{(owner|name|number|sha)\}/g, (_, name) => values[name]!) ?? null
}

export function forgeLinkOrigin(forge: Links): string | null {
  // Any filler makes the template parseable, as only the origin is kept.
  return URL.parse(templateOf(forge, 'repo')?.replace(/\{\w+\}/g, 'x') ?? '')?.origin ?? null
}

/** Completes the URLs of uploads in texts, which GitLab writes relative to the project. */
export function gitLabUploadsRewriter(
  forgeRef: ForgeFields,
  repoUrl: string | null,
): ((address: string) => string) | undefined {
  if (resolveForgeRef(forgeRef).forge !== 'gitlab' || !repoUrl) return undefined
  // Trailing slashes go because the upload address brings its own.
  const project = repoUrl.replace(/\/+$/, '')
  return address => (address.startsWith('/uploads/') ? project + address : address)
}

const ICONS: Record<string, string> = {
  github: 'i-simple-icons-github',
  gitlab: 'i-simple-icons-gitlab',
  forgejo: 'i-simple-icons-forgejo',
  gitea: 'i-simple-icons-gitea',
  bitbucket: 'i-simple-icons-bitbucket',
  'azure-devops': 'i-simple-icons-azuredevops',
  gitee: 'i-simple-icons-gitee',
  sourcehut: 'i-simple-icons-sourcehut',
}
export function forgeIconName(ref?: ForgeFields | null): string {
  const { forge } = resolveForgeRef(ref ?? {})
  // Has to precede the table, which knows only the general Forgejo icon.
  if (forge === 'forgejo' && isDefaultForgeHost(ref)) return 'i-simple-icons-codeberg'
  return ICONS[forge] ?? 'i-lucide-git-branch'
}
