import { mergeChanges } from '../merge-changes.ts'
import type { AppSettings } from './app-settings.ts'

/**
 * Only what differs from `base` is a change. The rest is what the page goes by where nothing was stored yet: a record with gaps
 * would be read as one from before these settings were there.
 */
export function mergeSettings(
  base: Partial<AppSettings>,
  sent: Partial<AppSettings>,
  stored: Partial<AppSettings>,
): Partial<AppSettings> {
  const changed = Object.fromEntries(Object.entries(sent).filter(([key]) => key in base))
  return { ...sent, ...(mergeChanges(base, changed, stored) as Partial<AppSettings>) }
}
