/*
 * Checks settings before they are saved and returns one issue for each setting that is wrong.
 * Settings with limits of their own go through the table of rules, the remaining ones are only
 * checked for missing numbers, and status colors are checked one by one. Issues come back in that
 * order, and an empty list means that nothing was found.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { normalizeHexColor } from '@/model/app/colors/color-palette.ts'
import { isPrimaryColorChoice } from '@/model/app/colors/theme-palettes.ts'
import { SCRIPT_STATUSES, scriptStatusLabel } from '@/model/settings/status-colors.ts'
import { isKnownEditorId } from './setting-options.ts'

export interface SettingsValidationIssue {
  /** The name of the setting. For a status color, "statusColors." and the status. */
  name: string
  message: string
}

/**
 * Rejects NaN, infinity and numbers given as text. Fractions pass, so 1.5 satisfies a minimum of
 * 1.
 */
const atLeast = (min: number) => (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= min
/**
 * The upper bound is exclusive: 2 ** 32 is 4294967296, so the largest count accepted is
 * 4294967295, as the message says.
 */
const isRetryCount = (value: unknown) =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < 2 ** 32

/**
 * The order of the rules is the order of their issues. A nullable setting must allow null itself,
 * as `aiMaxTurns` does, because `atLeast` rejects it.
 */
const RULES: readonly [key: keyof AppSettings, isValid: (value: unknown) => boolean, message: string][] = [
  ['primaryColor', isPrimaryColorChoice, 'Choose a primary color preset or the system accent.'],
  ['terminalScrollbackLines', atLeast(0), 'Terminal scrollback lines must be 0 or greater.'],
  ['terminalLinkEditor', isKnownEditorId, 'Choose a valid editor for terminal file links.'],
  ['inactiveTabCacheSize', atLeast(0), 'Inactive tab cache size must be 0 or greater.'],
  [
    'explorerDefaultVisibleItems',
    atLeast(1),
    'Default visible items per package/script list must be 1 or greater.',
  ],
  ['aiMaxRecentThreads', atLeast(1), 'Recent AI threads shown must be 1 or greater.'],
  ['aiGoalMaxRetries', isRetryCount, 'Goal retries must be a whole number between 0 and 4294967295.'],
  ['aiMaxTurns', value => value === null || atLeast(1)(value), 'Max agent turns must be a positive number.'],
  ['gitAutoFetchIntervalMinutes', atLeast(1), 'Git auto-fetch interval must be 1 minute or greater.'],
]

/** Returns what is wrong with the settings. A setting with an error isn't saved. */
export function validateSettings(settings: AppSettings): SettingsValidationIssue[] {
  // A NaN in a setting with a rule is left to that rule. Without this set, an empty `aiMaxTurns`
  // field would be reported twice, once with the general message.
  const hasRule = new Set<string>(RULES.map(([key]) => key))
  return [
    ...RULES.filter(([key, isValid]) => !isValid(settings[key])).map(([name, , message]) => ({
      name,
      message,
    })),
    // An empty number field has the value NaN.
    ...Object.entries(settings)
      .filter(([name, value]) => Number.isNaN(value) && !hasRule.has(name))
      .map(([name]) => ({ name, message: 'A number is missing.' })),
    ...SCRIPT_STATUSES.filter(status => !normalizeHexColor(settings.statusColors[status])).map(status => ({
      name: `statusColors.${status}`,
      message: `${scriptStatusLabel(status)} color must be a valid hex value like #38BDF8.`,
    })),
  ]
}
