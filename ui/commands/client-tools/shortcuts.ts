/*
 * Lets an agent list, read, set and reset keyboard shortcuts. A command is first looked up among
 * those that are enabled and offered. A change is then made to a copy of the custom bindings,
 * checked for conflicts and saved through the same path as other settings. After saving, the
 * command is described anew, so that the agent gets the binding that is now in effect.
 */
import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import { type Fields, textOf } from '@/model/ai/tool-values.ts'
import { withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { isOffered } from '@/settings/offered.ts'
import { normalizeShortcutBinding } from '@/settings/shortcuts/binding-text.ts'
import { getShortcutCommandLabel } from '@/settings/shortcuts/command-labels.ts'
import {
  getDefaultShortcutBinding,
  isShortcutFeatureEnabled,
  resolveEffectiveShortcutBindings,
  type ShortcutCommand,
  shortcutCommands,
  type ShortcutGroup,
} from '@/settings/shortcuts/shortcut-commands.ts'
import { findSettingsShortcutConflicts } from '@/settings/shortcuts/shortcut-conflicts.ts'
import { getShortcutEnvironment } from '@/settings/shortcuts/shortcut-environment.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { currentSettings, savePersonsEdits, saveSetting, showSettingsTab } from './settings.ts'
import { settingsTab } from './shared.ts'

/**
 * While the settings page is open, the gating follows its draft, so a command can appear or vanish
 * here before the draft is saved.
 */
function listCommands(runner: Velmora): ShortcutCommand[] {
  const { gating } = getShortcutEnvironment(currentSettings(runner))
  return shortcutCommands.filter(({ id }) => isShortcutFeatureEnabled(id, gating) && isOffered('command', id))
}
/**
 * Works out bindings and conflicts once and returns a function that describes any number of
 * commands with them. That function keeps the old values after an edit, so call describe again
 * then.
 */
function describe(runner: Velmora): (command: ShortcutCommand) => Fields {
  const settings = currentSettings(runner)
  const environment = getShortcutEnvironment(settings)
  const bindings = resolveEffectiveShortcutBindings(settings.keyboardShortcuts, environment.profile)
  const conflicts = findSettingsShortcutConflicts(settings.keyboardShortcuts, environment)
  return ({ group, id, label, scope }) => ({
    id,
    label,
    group,
    scope,
    defaultBinding: getDefaultShortcutBinding(id, environment.profile),
    effectiveBinding: bindings[id] ?? null,
    conflictsWith: conflicts.errors[id] ?? [],
    conflictWarnings: conflicts.warnings[id] ?? [],
  })
}
/**
 * A command whose feature is off or that isn't offered gives the same error as an id that doesn't
 * exist.
 */
function findCommand(runner: Velmora, input: Fields): ShortcutCommand {
  const id = textOf(input.action_id)
  if (!id) throw new Error('action_id is required.')
  const command = listCommands(runner).find(known => known.id === id)
  if (!command) throw new Error(`Unknown shortcut action: ${id}.`)
  return command
}
/** Reads the shortcut that an agent wants to set. Null means that the command gets none. */
function readBinding({ binding }: Fields): string | null {
  // A missing binding is an error and not a removal, so an agent that forgets the field doesn't
  // disable the shortcut.
  if (typeof binding !== 'string')
    throw new Error('binding is required (use an empty string to disable the shortcut).')
  if (!binding.trim()) return null
  const known = normalizeShortcutBinding(binding)
  if (known) return known
  throw new Error(`Invalid binding: '${binding}'. Use '+'-joined keys like 'Mod+Shift+P'.`)
}
/** Groups of commands that allow, send and run nothing. */
const HARMLESS_GROUPS: readonly ShortcutGroup[] = ['app', 'navigation']
/**
 * Creates the question before a new shortcut. With a plain letter as its key, a command would run while the person writes, and
 * some commands give agents more rights.
 */
function askForBinding(input: Fields, { runner }: ClientToolContext): ClientToolConfirmation | null {
  const command = findCommand(runner, input)
  const binding = readBinding(input)
  // Shift alone doesn't count as a modifier here, because Shift+E still types a letter: "Shift+E"
  // gets the longer question, "Ctrl+Shift+E" doesn't. Removing a shortcut counts as usual.
  const isUsual = !binding || /\b(?:Mod|Ctrl|Alt|Meta)\+/.test(binding)
  // Removing a shortcut never asks. A usual key asks only outside the harmless groups: Ctrl+V for
  // runCurrentPane does, Ctrl+Shift+E for toggleExplorer doesn't.
  if (isUsual && (!binding || HARMLESS_GROUPS.includes(command.group))) return null
  return withTechnicalInput(
    {
      title: `Use ${binding} for "${getShortcutCommandLabel(command)}"?`,
      summary: `Each press of ${binding} does this from now on${isUsual ? '' : ', perhaps also while you write'}.`,
      details: [{ label: 'Key now', value: textOf(describe(runner)(command).effectiveBinding) || 'None' }],
    },
    input,
  )
}
/** Changes the custom shortcuts and saves them. `change` gets a copy. */
async function edit(
  runner: Velmora,
  { id }: ShortcutCommand,
  change: (own: Record<string, string | null>) => void,
): Promise<void> {
  // This comes before the saving of the person's edits, which does nothing while the settings page
  // is closed.
  showSettingsTab(runner, 'shortcuts')
  await savePersonsEdits(runner)
  // The copy keeps the draft unchanged if a conflict stops the edit below.
  const own = { ...runner.state.settingsDraft.keyboardShortcuts }
  change(own)
  const { errors } = findSettingsShortcutConflicts(own, getShortcutEnvironment(runner.state.settingsDraft))
  // Only errors of the edited command stop the change. Conflicts between other commands, and mere
  // warnings, don't.
  const others = shortcutCommands.filter(command => errors[id]?.includes(command.id))
  if (others.length)
    throw new Error(
      `This key is taken by ${others.map(({ id: other, label }) => `"${label}" (${other})`).join(', ')}. Choose another one, or change that first.`,
    )
  await saveSetting(runner, 'keyboardShortcuts', own)
}

const activityTargets = settingsTab('shortcuts')
export const shortcutTools = {
  list_keyboard_shortcuts: {
    activityTargets,
    handler(input, { runner }) {
      const group = textOf(input.group).toLowerCase()
      // The group is compared without regard to case, and an empty one lists all commands. An
      // unknown group gives an empty list, not an error.
      const commands = listCommands(runner).filter(known => !group || known.group.toLowerCase() === group)
      return { shortcuts: commands.map(describe(runner)) }
    },
  },
  get_keyboard_shortcut: {
    activityTargets,
    handler: (input, { runner }) => ({ shortcut: describe(runner)(findCommand(runner, input)) }),
  },
  set_keyboard_shortcut: {
    activityTargets,
    describeConfirmation: askForBinding,
    async handler(input, { runner }) {
      const command = findCommand(runner, input)
      const binding = readBinding(input)
      // A null stored under the id turns the shortcut off. It isn't the same as a missing entry,
      // with which the default applies again.
      await edit(runner, command, own => (own[command.id] = binding))
      return { shortcut: describe(runner)(command) }
    },
  },
  reset_keyboard_shortcut: {
    activityTargets,
    async handler(input, { runner }) {
      const command = findCommand(runner, input)
      // Without its own entry the command falls back to its default. The conflict check in edit
      // runs for that state, too, so a reset can be refused.
      await edit(runner, command, own => delete own[command.id])
      return { shortcut: describe(runner)(command) }
    },
  },
} satisfies Record<string, ToolAction>
