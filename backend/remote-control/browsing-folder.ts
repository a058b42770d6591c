import { isAbsolute } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { expandHome, toRealPath } from '@system/places.ts'
import { readSettings } from '../settings/settings-service.ts'
import type { Documents } from '../storage/documents.ts'

interface Chosen {
  /** Path in the setting, with the home folder in place of "~". */
  given: string
  real: string
}

/**
 * Returns the real path of the folder that the person has opened to paired devices for browsing. It is found out before the first
 * command after each change of the setting, and then kept: a device could check out a branch in which the folder is a link.
 */
export function readBrowsingFolder(documents: Documents): string | null {
  const given = expandHome(readSettings(documents).remoteControlBaseDirectory ?? '')
  const known = documents.get<Chosen>('remote-control', 'browsing')
  if (known?.given === given) return known.real || null
  const real = isAbsolute(given) ? toRealPath(given) : ''
  documents.put('remote-control', 'browsing', { given, real } satisfies Chosen)
  return real || null
}

/** Throws if a real path lies outside of the folder that is open for browsing. */
export function requireBrowsable(documents: Documents, path: string): void {
  const folder = readBrowsingFolder(documents)
  if (!folder || !isPathInside(path, folder))
    throw new Error('This folder lies outside of the one that is open to paired devices.')
}
