import type { FeedAnswer } from '@shared/contract/app.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import { isSafeUpdateUrl, type UpdateFeed } from './update-feed.ts'
import { isNewer, versionParts } from '@shared/versions.ts'

const FILE = 'mac-version.json'

/** Checks for a newer version and its download URL, for installations that don't replace themselves. */
export async function checkManualUpdate(
  feed: UpdateFeed,
  current: string,
  read: (address: string) => Promise<FeedAnswer>,
): Promise<Partial<UpdateStatus>> {
  const base =
    feed.provider === 'generic'
      ? feed.url
      : `https://github.com/${feed.owner}/${feed.repo}/releases/latest/download`
  const { status, body } = await read(`${base}/${FILE}`)
  if (status < 200 || status > 299) throw new Error(`Update check failed (HTTP ${status})`)
  const { version, url, notes } = (body ?? {}) as Record<string, unknown>
  const isSound = typeof version === 'string' && typeof url === 'string' && isSafeUpdateUrl(url)
  if (!isSound || (notes !== undefined && typeof notes !== 'string'))
    throw new Error('Invalid macOS update metadata')
  // Pre-releases aren't offered.
  return isNewer(version, current) && !versionParts(version)!.pre.length
    ? { state: 'manual_update', version, url, notes }
    : { state: 'up_to_date', version: null, url: undefined, notes: undefined }
}
