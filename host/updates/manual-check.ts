import type { UpdateStatus } from '@shared/update-types.ts'
import { isSafeUpdateUrl, type UpdateFeed } from './update-feed.ts'
import { isNewer, versionParts } from '@shared/versions.ts'

const FILE = 'mac-version.json'
const PATIENCE_MS = 15_000

/** Checks for a newer version and its download URL, for installations that don't replace themselves. */
export async function checkManualUpdate(feed: UpdateFeed, current: string): Promise<Partial<UpdateStatus>> {
  const base =
    feed.provider === 'generic'
      ? feed.url
      : `https://github.com/${feed.owner}/${feed.repo}/releases/latest/download`
  const answer = await fetch(`${base}/${FILE}`, { signal: AbortSignal.timeout(PATIENCE_MS) })
  if (!answer.ok) throw new Error(`Update check failed (HTTP ${answer.status})`)
  const told = (await answer.json().catch(() => null)) as Record<string, unknown> | null
  const { version, url, notes } = told ?? {}
  const isSound = typeof version === 'string' && typeof url === 'string' && isSafeUpdateUrl(url)
  if (!isSound || (notes !== undefined && typeof notes !== 'string'))
    throw new Error('Invalid macOS update metadata')
  // Pre-releases aren't offered.
  return isNewer(version, current) && !versionParts(version)!.pre.length
    ? { state: 'manual_update', version, url, notes }
    : { state: 'up_to_date', version: null, url: undefined, notes: undefined }
}
