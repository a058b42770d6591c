/*
 * Exercises the complete settings schema instead of single rules: raw input is normalized, and the
 * result is compared in full or in part. Later cases cover what builds on these settings, namely
 * the export and import of secrets, overrides for projects, comparison by content, and validation
 * before saving. The cases share no state, since each one makes its own settings or uses plain
 * literals.
 */
import { expect, test } from 'vitest'
import { reactive } from 'vue'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { TaskProjectOverride } from '@shared/settings/task-settings.ts'
import {
  changedSettingsKeys,
  createSettingsDefaults,
  normalizeSettings,
  settingsForSubmit,
  settingValuesEqual,
} from './schema-engine.ts'
import { setNotificationDefault, setProjectNotificationOverride } from './notification-settings.ts'
import { settingsSchema } from './settings-schema.ts'
import { setOverrideField } from './structured-values.ts'
import { patchTaskAiOverrides, updateProjectOverride } from './task-settings.ts'
import { validateSettings } from './validate-settings.ts'

/**
 * Without ids, no context is passed at all. An empty array is truthy, so it would be passed on as
 * a list without projects.
 */
const normalize = (raw: unknown, validProjectIds?: string[]) =>
  normalizeSettings(settingsSchema, raw, validProjectIds && { validProjectIds })

test('invalid input gives the defaults, as a new object each time', () => {
  const fresh = normalize({})
  for (const raw of [null, 3, 'text', [1]]) expect(normalize(raw)).toEqual(fresh)
  // Normalizing derives this list from the default agent if the input has none, so it is the one
  // key in which the result differs from the plain defaults.
  expect(changedSettingsKeys(settingsSchema, fresh, createSettingsDefaults(settingsSchema))).toEqual([
    'enabledRegistryAgents',
  ])
  // Damages the first result on purpose. If results shared objects with the defaults, the next two
  // calls would return the damaged values.
  fresh.statusColors.idle = '#000000'
  fresh.tasks.sizes.length = 0
  expect(normalize({}).statusColors.idle).toBe('#525252')
  expect(normalize({}).tasks.sizes).toHaveLength(4)
})

test('valid settings are unchanged by saving and loading', () => {
  const once = normalize({
    globalVariables: [{ name: 'a', value: { b: [1] } }],
    tasks: { retiredSizes: ['big'] },
  })
  // The detour through JSON text reveals values that wouldn't survive being stored, such as
  // `undefined`.
  const stored: unknown = JSON.parse(JSON.stringify(settingsForSubmit(settingsSchema, once)))
  expect(changedSettingsKeys(settingsSchema, normalize(stored), once)).toEqual([])
})

// Low 20 with critical 25 is in the wrong order, so both return to 30 and 15. Soft limits of 2
// percent and 1 GB push the hard ones down to 1 and 0, and one soft idle hour limits the hard idle
// time to 60 minutes. The color `red` survives only together with `brandMigration: 1`.
test.each<[Partial<Record<keyof AppSettings, unknown>>, Partial<Record<keyof AppSettings, unknown>>]>([
  [{ interfaceZoom: 1.05 }, { interfaceZoom: 1.1 }],
  [{ interfaceZoom: 9 }, { interfaceZoom: 2 }],
  [{ windowControlMode: 'windows-linux' }, { windowControlMode: 'auto' }],
  [{ aiMaxRecentThreads: null }, { aiMaxRecentThreads: null }],
  [
    { aiUsageLowPercentLeft: 20, aiUsageCriticalPercentLeft: 25 },
    { aiUsageLowPercentLeft: 30, aiUsageCriticalPercentLeft: 15 },
  ],
  [{ diskSpaceProjectBuildIdleDays: 0 }, { diskSpaceProjectBuildIdleDays: 1 }],
  [{ diskSpaceProjectBuildIdleDays: 2.5 }, { diskSpaceProjectBuildIdleDays: 14 }],
  [
    {
      diskSpaceSoftPercent: 2,
      diskSpaceSoftCapGb: 1,
      diskSpaceSoftIdleHours: 1,
      diskSpaceHardIdleMinutes: 120,
    },
    { diskSpaceHardPercent: 1, diskSpaceHardCapGb: 0, diskSpaceHardIdleMinutes: 60 },
  ],
  [
    { taskPlanningProvider: 'agent:x', taskPlanningModel: 'm', taskPlanningEffort: 'low' },
    { taskPlanningProvider: 'agent:x', taskPlanningModel: null, taskPlanningEffort: null },
  ],
  [
    { taskReviewProvider: 'agent:', taskReviewModel: 'm' },
    { taskReviewProvider: null, taskReviewModel: null },
  ],
  [
    { primaryColor: 'red', statusColors: { idle: '#52525B', running: 'abc' } },
    {
      primaryColor: 'orvo',
      statusColors: {
        idle: '#525252',
        running: '#AABBCC',
        succeeded: '#34D399',
        failed: '#FB7185',
        stopped: '#FCD34D',
      },
    },
  ],
  [{ primaryColor: 'red', brandMigration: 1 }, { primaryColor: 'red' }],
  [
    {
      keyboardShortcuts: { commandPalette: ' shift + cmd + p', undo: 'Mod+Mod+Z', redo: null, nonsense: 'A' },
    },
    { keyboardShortcuts: { commandPalette: 'Mod+Shift+P', undo: null, redo: null } },
  ],
  [{ gitWorktreeCopyPatterns: null }, { gitWorktreeCopyPatterns: { allProjects: [], projectOverrides: {} } }],
  [
    { mcpServers: [{ id: 'a', name: 'A', transport: { kind: 'stdio', command: 'x', args: [1] } }] },
    { mcpServers: [] },
  ],
])('%j becomes %j', (raw, expected) => {
  // Settings that a row doesn't name are ignored, but arrays have to match in full, so `[]` really
  // means an empty list.
  expect(normalize(raw)).toMatchObject(expected)
})

test('entries of deleted projects are removed, and `__proto__` is harmless', () => {
  // Parsed from text because `JSON.parse` makes `__proto__` an ordinary key of the object, which
  // an object literal wouldn't do.
  const raw: unknown =
    JSON.parse(`{"projectAutoRescanOverrides": {"gone": true, "here": false, "__proto__": true},
    "tasks": {"projectOverrides": {"gone": {"branchPrefix": "x/"}, "here": {"branchPrefix": "velmora/x"}}}}`)
  const settings = normalize(raw, ['here'])
  expect(settings.projectAutoRescanOverrides).toEqual({ here: false })
  // The project `here` keeps its entry, but the prefix `velmora/x` is dropped from it, which
  // leaves an empty override.
  expect(settings.tasks.projectOverrides).toEqual({ here: {} })
  // A new object would show `gone` if normalizing had written to the prototype that all objects
  // share.
  expect(({} as Record<string, unknown>).gone).toBeUndefined()
})

test('secrets are never exported, and are restored only for the same program', () => {
  const { exportValue, importValue } = settingsSchema.entries.mcpServers
  const transport = { kind: 'stdio' as const, command: 'tool', args: ['a'], env: { KEY: 'secret' } }
  const web = { kind: 'http' as const, url: 'https://me:pw@host/x', headers: { Authorization: 'secret' } }
  // The secrets are in several places: environment, headers, the password in the address, and a
  // field of the server itself that isn't part of the transport.
  const current = [
    { id: 'one', name: 'One', transport, token: 'secret' },
    { id: 'web', name: 'Web', transport: web },
  ]
  const exported = exportValue!(current)
  expect(JSON.stringify(exported)).not.toMatch(/secret|pw/)
  // Transports come back complete, including the user and password in the address. The extra
  // `token` field isn't compared here.
  expect(importValue!(exported, current).map(server => server.transport)).toEqual([transport, web])
  const agent = { id: 'own', name: 'Own', command: 'run', args: [], env: { KEY: 'secret' }, icon: null }
  const agents = settingsSchema.entries.customAgents
  expect(agents.importValue!(agents.exportValue!([agent]), [agent])).toEqual([agent])
  // The id is the same but the command is another one, so the environment stays empty.
  expect(agents.importValue!([{ ...agent, command: 'other', env: {} }], [agent])[0]!.env).toEqual({})
  // Both servers keep their ids but now start another command, so matching ids alone must not
  // bring the secrets back.
  const redirected = exported.map(server => ({
    ...server,
    transport: { ...transport, command: 'other', env: {} },
  }))
  expect(JSON.stringify(importValue!(redirected, current))).not.toContain('secret')
})

test("a project inherits notification rules that it doesn't override", () => {
  // The settings are passed as a Vue proxy, on which `structuredClone` would throw, so the
  // functions have to cope with reactive input.
  const own = setProjectNotificationOverride(reactive(normalize({})), 'p', 'tasks.stepFinished', true)
  const changed = setNotificationDefault(own, 'ai.error', false)
  // This default also exists as a setting of its own, and both have to change together.
  expect(changed.aiNotifyOnError).toBe(false)
  expect(changed.notifications.projectOverrides.p).toMatchObject({
    ai: { error: false },
    tasks: { stepFinished: true },
  })
  // Null removes the project's own rule. It was the last one, so the whole entry of the project
  // goes too.
  const back = setProjectNotificationOverride(changed, 'p', 'tasks.stepFinished', null)
  expect(back.notifications.projectOverrides).toEqual({})
})

test('a project without overrides has no entry in the task settings', () => {
  const settings = normalize({}).tasks
  const choose = (model: string | null) => (override: TaskProjectOverride) =>
    patchTaskAiOverrides(override, 'review', { model })
  const own = updateProjectOverride(settings, 'p', choose('m'))
  expect(own.projectOverrides).toEqual({ p: { ai: { review: { model: 'm' } } } })
  // Removing the only override must not leave empty `ai` or `review` objects behind.
  expect(updateProjectOverride(own, 'p', choose(null))).toEqual(settings)
})

test('an account is used by exactly the selected projects', () => {
  const before = { one: { a: 'a#work' }, two: { a: 'a#home', b: 'b#x' } }
  // `one` isn't selected and loses its only field, so its entry disappears. `two` switches
  // accounts but keeps `b`, and `three` is created.
  expect(setOverrideField(before, 'a', 'a#work', ['two', 'three'])).toEqual({
    two: { a: 'a#work', b: 'b#x' },
    three: { a: 'a#work' },
  })
  // A value equal to the field's own name isn't stored as an override. It clears the field in both
  // projects.
  expect(setOverrideField(before, 'a', 'a', ['one', 'two'])).toEqual({ two: { b: 'b#x' } })
})

test('equality compares content, and distinguishes absent from null', () => {
  expect(settingValuesEqual({ a: 1, b: [2] }, { b: [2], a: 1 })).toBe(true)
  // Null is a value, so the second object has one key more.
  expect(settingValuesEqual({ a: 1 }, { a: 1, b: null })).toBe(false)
  expect(settingValuesEqual([1, 2], { 0: 1, 1: 2 })).toBe(false)
})

test('names the fields that prevent saving', () => {
  const emptied = { diskSpaceCheckIntervalMinutes: Number.NaN }
  // The bad values are added after normalizing, which could otherwise correct them before
  // validation sees them.
  const settings = { ...normalize({}), ...emptied, aiMaxTurns: 0, aiGoalMaxRetries: 3.5 }
  settings.statusColors = { ...settings.statusColors, idle: '#38BDF' }
  expect(validateSettings(settings).map(({ name }) => name)).toEqual([
    'aiGoalMaxRetries',
    'aiMaxTurns',
    'diskSpaceCheckIntervalMinutes',
    'statusColors.idle',
  ])
})
