import type { ForgeFields } from '@shared/forge-refs.ts'
import { findForgeAt, resolveForgeRef } from '@shared/forge-refs.ts'

type Origin = ForgeFields
type Resolved = ReturnType<typeof resolveForgeRef>

const HOST_ALIASES: Partial<Record<string, string>> = {
  'www.github.com': 'github.com',
  'tangled.sh': 'tangled.org',
}
/** Finds the forge of an address, which begins with the host, and the path there. */
export function findForgeOrigin(
  address: string,
  origins: readonly Origin[],
): { origin: Resolved; path: string } | null {
  const wanted = address.replace(/^[^/]+/, host => HOST_ALIASES[host.toLowerCase()] ?? host)
  return findForgeAt(wanted, origins.map(resolveForgeRef))
}

interface PathMarkers {
  /** Path segments between the repository and the pull request's number. */
  markers: readonly string[]
  /** Number of segments in a repository's path; null if it varies. */
  repoSegments: number | null
}
const PLAIN: PathMarkers = { markers: ['pulls'], repoSegments: 2 }
const PATHS: Partial<Record<string, PathMarkers>> = {
  github: { markers: ['pull'], repoSegments: 2 },
  gitlab: { markers: ['-', 'merge_requests'], repoSegments: null },
  forgejo: PLAIN,
  gitea: PLAIN,
  gitee: PLAIN,
  tangled: PLAIN,
  bitbucket: { markers: ['pull-requests'], repoSegments: 2 },
  'azure-devops': { markers: ['pullrequest'], repoSegments: 4 },
}
const forgePullRequestPathMarkers = (forge: string): PathMarkers | null => PATHS[forge] ?? null

const SEGMENT = /^[\w.:~-]+$/
/** Azure DevOps is the only forge that allows spaces, and letters of any script. */
const AZURE_SEGMENT = /^[\p{L}\p{M}\p{N}_.:~-]+(?: [\p{L}\p{M}\p{N}_.:~-]+)*$/u
export function isRepositorySegment(segment: string, forge: string): boolean {
  if (segment === '.' || segment === '..') return false
  return (forge === 'azure-devops' ? AZURE_SEGMENT : SEGMENT).test(segment)
}

function decodeSegments(path: string): string[] | null {
  try {
    return path.split('/').filter(Boolean).map(decodeURIComponent)
  } catch {
    return null
  }
}

/** Parses the URL of a pull request's web page; null if it isn't on one of `origins`. */
export function parsePullRequestUrl(
  address: string,
  origins: readonly Origin[],
): { origin: Resolved; repoFullName: string; number: number } | null {
  const url = URL.parse(address)
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return null
  const found = findForgeOrigin(url.host + url.pathname, origins)
  const place = found && forgePullRequestPathMarkers(found.origin.forge)
  const segments = found && decodeSegments(found.path)
  if (!place || !segments) return null
  const { origin } = found
  const { markers } = place
  const isMarkedAt = (start: number) => markers.every((marker, i) => segments[start + i] === marker)
  const end =
    place.repoSegments ?? segments.findIndex((_, i) => isMarkedAt(i) && segments.length > i + markers.length)
  const repo = segments.slice(0, Math.max(0, end))
  if (repo.length < 2 || !isMarkedAt(end)) return null
  if (origin.forge === 'tangled') repo[0] = repo[0]!.replace(/^@/, '')
  if (!repo.every(segment => isRepositorySegment(segment, origin.forge))) return null
  if (origin.forge === 'azure-devops' && repo.splice(2, 1)[0] !== '_git') return null
  const digits = segments[end + markers.length] ?? ''
  const number = /^\d+$/.test(digits) ? Number(digits) : 0
  return Number.isSafeInteger(number) && number > 0 ? { origin, repoFullName: repo.join('/'), number } : null
}
