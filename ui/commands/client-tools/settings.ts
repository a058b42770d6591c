import { settingRight } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { HIDDEN, hideSecretArguments } from '@shared/secret-words.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { type Fields, formatToolValue, textOf } from '@/model/ai/tool-values.ts'
import { withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { findPaneWrittenIn } from '@/platform/hand.ts'
import {
  cloneSettingValue,
  createSettingsDefaults,
  normalizeSettings,
  type SettingsKey,
  settingsSectionEntries,
  settingValuesEqual,
} from '@/settings/schema-engine.ts'
import { identifierText, makeSettingsFieldId, type SettingsSearchEntry } from '@/settings/search/entry.ts'
import { findSettingsEntriesForKey, listSettingsSearchEntries } from '@/settings/search/registry.ts'
import { changeSettingParts, findIgnoredPart, listSettingDifferences } from '@/settings/setting-parts.ts'
import { resolveSettingsSectionAlias } from '@/settings/settings-section-alias.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { validateSettings } from '@/settings/validate-settings.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'

const SHORTCUTS = 'keyboardShortcuts'
const VARIABLES = 'globalVariables'
/** Settings that belong to the computer, so a paired device can't change them, but that do no harm. */
const HARMLESS: readonly SettingsKey[] = ['colorScheme', 'gitWorktreeCopyPatterns', 'pipelinesRail']

const entryOf = (key: SettingsKey) => settingsSchema.entries[key]
export const currentSettings = ({ state }: Velmora): AppSettings =>
  state.settingsOpen ? state.settingsDraft : state.settings

/** Returns a setting for an agent. Secrets are removed, as in an exported file. */
function toRecord(
  runner: Velmora,
  key: SettingsKey,
  defaults: AppSettings,
  entries?: readonly SettingsSearchEntry[],
): Fields {
  const { remoteWritable, section } = entryOf(key)
  return {
    key,
    section,
    value: cloneSettingValue(withoutSecrets(key, currentSettings(runner)[key])),
    default: defaults[key],
    remoteWritable: remoteWritable !== false,
    ...(entries && { fields: findSettingsEntriesForKey(key, entries).map(({ id }) => id) }),
  }
}

function checkKey(input: Fields, verb?: 'set' | 'reset'): SettingsKey {
  const key = textOf(input.key)
  if (!key) throw new Error('key is required.')
  if (verb && key === SHORTCUTS)
    throw new Error(
      verb === 'set'
        ? 'Use set_keyboard_shortcut / reset_keyboard_shortcut to change keyboard shortcuts.'
        : 'Use reset_keyboard_shortcut to reset keyboard shortcuts.',
    )
  if (key === VARIABLES) throw new Error('Use list_global_variables and its siblings for global variables.')
  if (!Object.hasOwn(settingsSchema.entries, key)) throw new Error(`Unknown setting: ${key}.`)
  return key as SettingsKey
}

/**
 * Opens the settings page with the changed setting. Not on a phone, where the page would cover the chat, and not while the person
 * writes in a pane, which it would cover as well.
 */
export function showSettingsTab({ openSettings, state }: Velmora, tab: string): void {
  const current = resolveSettingsSectionAlias(tab)
  if (state.settingsOpen) state.settingsActiveTab = current
  else if (!useLayoutMode().isMobile.value && !findPaneWrittenIn()) openSettings(current)
}

/**
 * Saves the person's own edits before an agent changes a setting. Undoing the agent's change then doesn't undo these edits, too.
 */
export async function savePersonsEdits(runner: Velmora): Promise<void> {
  if (runner.state.settingsOpen) await runner.flushSettingsAutosave()
}
/** Changes a setting and saves it. An invalid value is reverted, because it can’t be saved. */
export async function saveSetting<K extends SettingsKey>(
  runner: Velmora,
  key: K,
  value: AppSettings[K],
): Promise<void> {
  const { state } = runner
  const isBlocked = () => runner.settingsSaveStatus.value === 'blocked'
  if (isBlocked())
    throw new Error('The person is editing a setting that can’t be saved yet. Ask them to finish it first.')
  const before = state.settingsDraft[key]
  state.settingsDraft[key] = value
  const fail = (reason: string): never => {
    state.settingsDraft[key] = before
    throw new Error(reason)
  }
  const issue = validateSettings(state.settingsDraft).find(({ name }) => name.split('.')[0] === key)
  if (issue) fail(`Invalid value for ${key}: ${issue.message}`)
  if (isBlocked())
    fail('This key is taken by another command of the same place. Call list_keyboard_shortcuts first.')
  await runner.flushSettingsAutosave({ source: 'appAi' })
  if (runner.settingsSaveStatus.value === 'error') fail('The settings could not be saved.')
}

/** Whether a value contains environment variables, headers, or secrets in a program's arguments. */
function holdsSecret(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(holdsSecret)
  if (!isPlainRecord(value)) return false
  return Object.entries(value).some(([name, inner]) => {
    if (name === 'env' || name === 'headers') return isPlainRecord(inner) && Object.keys(inner).length > 0
    const args = name === 'args' && Array.isArray(inner) ? inner.map(String) : null
    return args ? !settingValuesEqual(hideSecretArguments(args), args) : holdsSecret(inner)
  })
}
/** Returns a setting's value without its secrets, for agents and exported files. */
function withoutSecrets(key: SettingsKey, value: unknown): unknown {
  const shown = entryOf(key).exportValue as ((value: unknown) => unknown) | undefined
  return shown ? shown(value) : value
}
/**
 * Returns the setting's new value. The agent has passed only the fields that change. All others stay, also the secrets that it
 * can't see.
 */
function readValue({ state }: Velmora, key: SettingsKey, given: unknown): AppSettings[SettingsKey] {
  const current = state.settingsDraft
  const before = withoutSecrets(key, current[key])
  const validProjectIds = state.data.projects.map(({ id }) => id)
  // All settings are checked together, because some rules involve several.
  const normalize = (value: unknown) =>
    normalizeSettings(settingsSchema, { ...current, [key]: value }, { validProjectIds })[key]
  const value = normalize(changeSettingParts(before, given))
  const withSecrets = entryOf(key).importValue as ((value: unknown, current: unknown) => unknown) | undefined
  // A secret from an agent would be dropped silently, and the program that needs it would fail later.
  if (withSecrets && holdsSecret(value))
    throw new Error('Secrets are entered by the person, in Settings. Leave them out.')
  const whole = (withSecrets ? withSecrets(value, current[key]) : value) as never
  if (JSON.stringify(whole).includes(HIDDEN))
    throw new Error(
      `"${HIDDEN}" stands for a secret that goes only to the program or address it was entered for.`,
    )
  const usual = createSettingsDefaults(settingsSchema)[key]
  const ignored = findIgnoredPart(given, { before, after: withoutSecrets(key, whole), usual })
  if (ignored)
    throw new Error(
      `Invalid value for ${[key, ...ignored.path].join('.')}: ${JSON.stringify(ignored.before)}. Call get_setting to see its form.`,
    )
  return whole
}

/**
 * Whether the setting needs a confirmation, because an agent may be manipulated. These are the settings for which a paired device
 * needs a permission, such as those for permissions, programs and what is deleted automatically.
 */
const isGuarded = (key: SettingsKey): boolean => settingRight(key) !== null && !HARMLESS.includes(key)
/** Describes the old and new value of each changed field, with the labels of the settings pages. */
function describeChanges(key: SettingsKey, before: AppSettings, value: unknown) {
  const entries = findSettingsEntriesForKey(key, listSettingsSearchEntries(before))
  const label = entries[0]?.label ?? key
  const textFor = (part: unknown) => formatToolValue(part) ?? 'None'
  const differences = listSettingDifferences(withoutSecrets(key, before[key]), withoutSecrets(key, value))
  const nameOf = (path: readonly string[]) =>
    entries.find(({ id, tab }) => id === makeSettingsFieldId(tab, path.join('.')))?.label ??
    (path.map(identifierText).join(' › ') || label)
  return {
    label: differences.length === 1 ? nameOf(differences[0]!.path) : label,
    details: differences.map(({ after, before: from, path }) => ({
      label: nameOf(path),
      value: `${textFor(from)} → ${textFor(after)}`,
    })),
  }
}
const asks =
  (valueOf: (runner: Velmora, key: SettingsKey, input: Fields) => unknown, verb: 'set' | 'reset') =>
  (input: Fields, { runner }: ClientToolContext) => {
    const key = checkKey(input, verb)
    const value = valueOf(runner, key, input)
    const { settings } = runner.state
    if (!isGuarded(key) || settingValuesEqual(value, settings[key])) return null
    const { details, label } = describeChanges(key, settings, value)
    return withTechnicalInput(
      {
        title: `Change "${label}"?`,
        summary: 'This setting decides what agents and other programs may do.',
        details,
        precondition: { value: JSON.stringify(value ?? null) },
      },
      input,
    )
  }
function checkAgreed({ confirmation, runner }: ClientToolContext, key: SettingsKey, value: unknown): void {
  const agreed = confirmation?.precondition?.value
  const isSame = agreed === JSON.stringify(value ?? null)
  if (agreed ? !isSame : isGuarded(key) && !settingValuesEqual(value, runner.state.settings[key]))
    throw new Error('The setting changed meanwhile. Try again, so that the person can be asked.')
}
const readInput = (runner: Velmora, key: SettingsKey, input: Fields) => readValue(runner, key, input.value)
const defaultOf = (_: Velmora, key: SettingsKey) => createSettingsDefaults(settingsSchema)[key]

const sectionOfKey: ToolAction['activityTargets'] = ({ key }) => {
  const isKnown = typeof key === 'string' && Object.hasOwn(settingsSchema.entries, key)
  const tab = isKnown ? resolveSettingsSectionAlias(entryOf(key as SettingsKey).section) : null
  return [{ kind: 'settings', tab }]
}
const changes = (valueOf: typeof readInput, verb: 'set' | 'reset'): ToolAction => ({
  activityTargets: sectionOfKey,
  describeConfirmation: asks(valueOf, verb),
  async handler(input, context) {
    const { runner } = context
    const key = checkKey(input, verb)
    await savePersonsEdits(runner)
    const value = valueOf(runner, key, input)
    checkAgreed(context, key, value)
    showSettingsTab(runner, entryOf(key).section)
    await saveSetting(runner, key, value as never)
    return { setting: toRecord(runner, key, createSettingsDefaults(settingsSchema)) }
  },
})

export const settingsTools = {
  list_settings: {
    activityTargets: ({ section }) => [
      { kind: 'settings', tab: textOf(section) ? resolveSettingsSectionAlias(textOf(section)) : null },
    ],
    handler(input, { runner }) {
      const section = textOf(input.section) && resolveSettingsSectionAlias(textOf(input.section))
      // Some settings of the page "runtimes" still have the older section name "ai".
      const sections = section === 'runtimes' ? ['runtimes', 'ai'] : [section]
      const keys = section
        ? sections.flatMap(name => settingsSectionEntries(settingsSchema, name).map(({ key }) => key))
        : (Object.keys(settingsSchema.entries) as SettingsKey[])
      const defaults = createSettingsDefaults(settingsSchema)
      const entries = listSettingsSearchEntries(currentSettings(runner))
      return {
        settings: keys
          .filter(key => key !== SHORTCUTS && key !== VARIABLES)
          .map(key => toRecord(runner, key, defaults, entries)),
        note: 'Use list_keyboard_shortcuts / set_keyboard_shortcut to inspect or change keyboard shortcuts.',
      }
    },
  },
  get_setting: {
    activityTargets: sectionOfKey,
    handler(input, { runner }) {
      const key = checkKey(input)
      const entries = listSettingsSearchEntries(currentSettings(runner))
      return { setting: toRecord(runner, key, createSettingsDefaults(settingsSchema), entries) }
    },
  },
  set_setting: changes(readInput, 'set'),
  reset_setting: changes(defaultOf, 'reset'),
} satisfies Record<string, ToolAction>
