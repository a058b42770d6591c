/*
 * Checks how bindings are normalized, which commands conflict, and which keys the defaults must
 * leave to the system. Most cases lay a few overrides over the real defaults and inspect the
 * resulting report, so a change in the command table can change the expected results. Profile and
 * platform are passed explicitly, which keeps the results independent of the machine that runs the
 * tests.
 */
import { expect, test } from 'vitest'
import { normalizeShortcutBinding, normalizeShortcutBindingForPlatform } from './binding-text.ts'
import { type ShortcutFeatureGating, resolveEffectiveShortcutBindings } from './shortcut-commands.ts'
import { detectShortcutConflicts } from './shortcut-conflicts.ts'

const desktop = { profile: 'desktop', platform: 'other' } as const
/**
 * Without `gating`, the commands of all features take part.
 */
const check = (overrides: Record<string, string>, gating?: ShortcutFeatureGating) =>
  detectShortcutConflicts(resolveEffectiveShortcutBindings(overrides, 'desktop', 'other'), {
    ...desktop,
    gating,
  })

// Default shortcuts must not conflict. A single conflict would block saving any setting.
test.each([
  ['desktop', 'mac'],
  ['desktop', 'other'],
  ['web', 'mac'],
  ['web', 'other'],
] as const)("default shortcuts of %s on %s don't conflict", (profile, platform) => {
  const bindings = resolveEffectiveShortcutBindings({}, profile, platform)
  // Guards against an empty table, for which the report below would be empty as well.
  expect(bindings.commandPalette).toBeTruthy()
  expect(detectShortcutConflicts(bindings, { profile, platform })).toEqual({ errors: {}, warnings: {} })
})

// `command-table.ts` says why.
test.each([
  ['characters typed with Option', /^Alt\+(Shift\+)?.$/],
  ['keys that need fn', /\b(F\d+|Home|End|PageUp|PageDown)$/],
  ['the cursor in text fields', /^(Ctrl\+[A-Z]|(Mod|Alt)\+(Shift\+)?Arrow(Left|Right))$/],
  [
    'screenshots, windows and desktops',
    /^(Mod\+Shift\+[3-6]|Mod\+[`HM]|Mod\+Alt\+([DHM]|Escape)|Ctrl\+Arrow\w+)$/,
  ],
  ['full screen, definitions, lock and characters', /^Mod\+Ctrl\+([DQ]|Space)$|^(Mod|Ctrl)\+Space$/],
])('default shortcuts on a Mac leave it %s', (_, taken) => {
  // The patterns are matched against the defaults as the table writes them, such as "Mod+H",
  // before any normalizing. Commands with an empty default are skipped.
  const bindings = Object.entries(resolveEffectiveShortcutBindings({}, 'desktop', 'mac'))
  // Ctrl+R searches the history in shells on every system.
  expect(bindings.filter(([id, keys]) => keys && taken.test(keys) && id !== 'terminalHistorySearch')).toEqual(
    [],
  )
})

test.each([
  [
    'windows, menus and the task manager',
    /^(Alt\+(F4|Tab|Escape|Space)|(Shift\+)?F10|Mod\+(Shift\+)?Escape|Mod\+Alt\+(Tab|Delete))$/,
  ],
  ['the screen, screenshots and its own key', /^Mod\+Alt\+(Shift\+)?Arrow|PrintScreen|Meta/],
  ['the keyboard, and characters by their number', /^(Mod\+Shift\+0|Alt\+\d)$/],
  [
    'the cursor and the clipboard in text fields',
    /^(Mod\+(Shift\+)?(Arrow\w+|Backspace|Delete|Insert)|Shift\+(Insert|Delete|Home|End|Arrow\w+))$/,
  ],
])('default shortcuts leave Windows %s', (_, taken) => {
  // In the second pattern, `^` belongs only to the first alternative, so Meta is refused anywhere
  // in a binding.
  const bindings = Object.entries(resolveEffectiveShortcutBindings({}, 'desktop', 'other'))
  // `goToAllSpace` has a second shortcut, which works on Windows, too.
  expect(bindings.filter(([id, keys]) => keys && taken.test(keys) && id !== 'goToAllSpace')).toEqual([])
})

test('distinguishes conflicts from shadowed shortcuts', () => {
  // Ctrl means Mod on this platform, so this collides with the default of `commandPalette`. Both
  // commands have the same scope, and an error is recorded under each of them.
  expect(check({ openInbox: 'Ctrl+K' }).errors).toEqual({
    commandPalette: ['openInbox'],
    openInbox: ['commandPalette'],
  })
  const { errors, warnings } = check({ focusAiPrompt: 'Mod+Enter' })
  expect(errors.focusAiPrompt).toEqual(['acceptAiNextStep'])
  // Only `focusAiPrompt` has changed, which would normally let it win each pair. It loses to three
  // defaults because a locally handled command in a pair lets the scopes decide instead.
  expect(warnings.focusAiPrompt).toEqual(
    expect.arrayContaining([
      { actionId: 'runCurrentPane', relation: 'shadows' },
      ...['sendAiPrompt', 'submitAiQuestion', 'mergeGitWorktree'].map(actionId => ({
        actionId,
        relation: 'shadowedBy',
      })),
    ]),
  )
  // `arrayContaining` accepts extra entries, so the length is needed to rule them out: one
  // shadowed command and three that shadow.
  expect(warnings.focusAiPrompt).toHaveLength(4)
  // A shortcut that the user has set also replaces a default one that only works in a part of the page.
  expect(check({ newTerminalInActiveTab: 'Mod+`' }).warnings.newTerminalInActiveTab).toEqual([
    { actionId: 'cycleRecentSpacesForward', relation: 'shadows' },
  ])
  // No other command in this scope uses Mod+Enter, so there are only warnings. Their number is
  // that of the commands with these keys in related scopes, and it changes when the table gains or
  // loses one.
  const workspace = check({ toggleExplorer: 'Mod+Enter' })
  expect(workspace.errors).toEqual({})
  expect(workspace.warnings.toggleExplorer).toHaveLength(15)
})

test('a command of a disabled feature has no conflicts', () => {
  // A feature counts as enabled only if its entry is `true`, so an empty object turns all of them
  // off.
  const off = {} as ShortcutFeatureGating
  expect(check({ openInbox: 'Mod+K' }, off).errors).toEqual({})
  expect(check({ openInbox: 'Mod+K' }, { ...off, inbox: true }).errors).toHaveProperty('openInbox')
})

test.each([
  ['cmd + shift + p', 'Mod+Shift+P'],
  ['Control+Option+esc', 'Ctrl+Alt+Escape'],
  ['Shift+ISO_Left_Tab', 'Shift+Tab'],
  ['Mod+-', 'Mod+-'],
  ['Alt+å', 'Alt+A'],
  ['Alt+Shift+å', 'Alt+Shift+å'],
  ['f123', 'f123'],
  ['Cmd+Mod+K', null],
  ['A+B', null],
  ['Mod+Shift', null],
  ['Mod++', null],
  ['', null],
])('the binding %j is written %j', (text, written) => {
  // Null means that the text is no usable binding: it has two keys, none, or the same modifier
  // twice, as in "Cmd+Mod+K", where Cmd is another name for Mod. "Mod++" fails because "+"
  // separates the keys.
  expect(normalizeShortcutBinding(text)).toBe(written)
})

test.each([
  ['Mod+Ctrl+K', 'Mod+K', 'Mod+Ctrl+K'],
  ['Meta+K', 'Meta+K', 'Mod+K'],
  ['Ctrl+Tab', 'Mod+Tab', 'Ctrl+Tab'],
])('%s means %s, and %s on a Mac', (text, other, mac) => {
  // Ctrl merges into Mod here, so "Mod+Ctrl+K" shrinks to "Mod+K". On a Mac, Meta merges into Mod
  // instead and Ctrl stays a modifier of its own.
  expect(normalizeShortcutBindingForPlatform(text, 'other')).toBe(other)
  expect(normalizeShortcutBindingForPlatform(text, 'mac')).toBe(mac)
})
