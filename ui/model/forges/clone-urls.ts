/*
 * Turns typed text into an address to clone, or null. `resolveCloneUrl` returns full URLs and
 * local folders trimmed but otherwise unchanged, then tries a path on a known forge, and at last
 * reads `owner/repository` as a path on github.com.
 */
import { isLocalRepository } from '@shared/clone-url.ts'
import { DEFAULT_FORGE_REF, type ForgeFields, resolveForgeRef } from '@shared/forge-refs.ts'
import { findForgeOrigin, isRepositorySegment } from '../pull-requests/pull-request-urls.ts'

const CLONED_FORGES = ['github', 'gitlab', 'forgejo', 'gitea', 'gitee', 'bitbucket']

/** Parses the host of a known forge followed by a repository path, like `github.com/acme/shop`. */
function parseCloneRepositoryUrl(
  text: string,
  origins: readonly ForgeFields[],
): { origin: ReturnType<typeof resolveForgeRef>; repoFullName: string; cloneUrl: string } | null {
  // The slashes go first, so that `shop.git/` loses its ending as well.
  const address = text
    .trim()
    .replace(/\/+$/, '')
    .replace(/\.git$/, '')
  if (!address || /:\/\/|\s/.test(address)) return null
  const found = findForgeOrigin(address, origins)
  if (!found || !CLONED_FORGES.includes(found.origin.forge)) return null
  const { origin, path: repoFullName } = found
  const segments = repoFullName.split('/')
  // GitLab has nested groups, so `web/tools/shop` is valid there. The other forges need exactly an
  // owner and a repository.
  const isDeepEnough = origin.forge === 'gitlab' ? segments.length >= 2 : segments.length === 2
  if (!isDeepEnough || !segments.every(segment => isRepositorySegment(segment, 'github'))) return null
  return { origin, repoFullName, cloneUrl: `https://${origin.instance}/${repoFullName}.git` }
}

/** Accepts a full URL, a local folder, a path on a known forge, or `owner/repository`. */
export function resolveCloneUrl(
  text: string,
  origins: readonly ForgeFields[] = [DEFAULT_FORGE_REF],
): string | null {
  const wanted = text.trim()
  // Has to come before the short form, whose pattern `~/shop` would match too.
  if (wanted.includes('://') || wanted.startsWith('git@') || isLocalRepository(wanted)) return wanted
  const known = parseCloneRepositoryUrl(wanted, origins)
  if (known) return known.cloneUrl
  // Removing `.git` first keeps `acme/shop.git` from getting it twice.
  return /^[^/\s]+\/[^/\s]+$/.test(wanted)
    ? `https://${DEFAULT_FORGE_REF.instance}/${wanted.replace(/\.git$/, '')}.git`
    : null
}
