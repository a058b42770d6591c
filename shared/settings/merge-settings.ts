import { mergeChanges } from '../merge-edited-records.ts'
import type { AppSettings } from './app-settings.ts'

/**
 * Applies the settings that the page has changed since `base`. The others are sent as well, because they may be defaults that
 * were never stored, and a record without them would look like one from an older version.
 */
export function mergeSettings(
  base: Partial<AppSettings>,
  sent: Partial<AppSettings>,
  stored: Partial<AppSettings>,
): Partial<AppSettings> {
  const changed = Object.fromEntries(Object.entries(sent).filter(([key]) => key in base))
  return { ...sent, ...(mergeChanges(base, changed, stored) as Partial<AppSettings>) }
}
