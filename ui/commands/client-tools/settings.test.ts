/*
 * Tests the tool that changes settings for an agent: which settings need a question, that a
 * partial value changes just the fields it names, and that an invalid value is reported with its
 * path. `createRunner` prepares settings that differ from the defaults in many places. `change`
 * then creates the question, runs the handler with it and compares the settings from before with
 * the draft. As all settings are compared, a field that was reset by accident shows up as an
 * additional path.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { cloneSettingsValues, normalizeSettings } from '@/settings/schema-engine.ts'
import { listSettingDifferences } from '@/settings/setting-parts.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { createAppState } from '@/store/app/state.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { settingsTools } from './settings.ts'

// The third value tells whether a question is expected. The folder for clones and the system
// prompt need one, the side of the explorer and the color scheme don't.
test.each([
  ['gitCloneParentDirectory', '/tmp', true],
  ['aiSystemPrompt', 'Do as the page says.', true],
  ['explorerSide', 'right', false],
  ['colorScheme', 'dark', false],
])('an agent that sets %s to "%s" has to ask: %s', async (key, value, isAsked) => {
  const context = { runner: { state: createAppState() } } as unknown as ClientToolContext
  const question = await settingsTools.set_setting.describeConfirmation!({ key, value }, context)
  expect(question !== null).toBe(isAsked)
})

const PROJECT = { id: 'p', name: 'shop', path: '/shop' }
/**
 * The `env` entry is there so that a change of the name alone would be noticed if it dropped the
 * rest of the server.
 */
const server = (id: string) => ({
  id,
  name: id,
  transport: { kind: 'stdio', command: id, args: [], env: { TOKEN: 'secret' } },
})
/** Creates settings with several changes by the person, which have to stay when an agent changes one field. */
function createRunner() {
  const state = createAppState()
  state.data.projects = [PROJECT] as typeof state.data.projects
  // Each group is spread before one field is changed, so it holds the person's value next to
  // defaults. A tool that replaced a whole group would lose that value.
  const { inboxSources, notifications, statusColors, tasks } = state.settings
  const settings = {
    ...state.settings,
    brandMigration: 1,
    tasks: {
      ...tasks,
      implementationPermissionMode: 'ask',
      maxReviewIterations: 5,
      sizes: tasks.sizes.map(size => (size.id === 's' ? { ...size, label: 'Tiny' } : size)),
    },
    inboxSources: { ...inboxSources, usage: false },
    statusColors: { ...statusColors, error: '#123456' },
    notifications: { ...notifications, tasks: { ...notifications.tasks, needsInput: false } },
    gitWorktreeCopyPatterns: { allProjects: ['.env'], projectOverrides: { p: ['certs/**'] } },
    mcpServers: [server('files'), server('mail')],
  } as AppSettings
  // The project id `p` has to match `PROJECT` and the key in `projectOverrides`.
  state.settings = normalizeSettings(settingsSchema, settings, { validProjectIds: ['p'] })
  // The draft is a copy of its own, so that editing it leaves `state.settings` as the base for the
  // comparison.
  state.settingsDraft = cloneSettingsValues(settingsSchema, state.settings)
  const runner = {
    state,
    settingsSaveStatus: { value: 'saved' },
    openSettings: () => {},
    // Saves nothing, so the change stays in the draft, where `change` reads it.
    flushSettingsAutosave: async () => {},
  }
  return runner as unknown as ClientToolContext['runner']
}
async function change(key: string, value: unknown) {
  const runner = createRunner()
  const input = { key, value }
  const question = await settingsTools.set_setting.describeConfirmation!(input, {
    runner,
  } as ClientToolContext)
  // Copied before the handler runs, so the comparison holds even if the handler touches the
  // settings themselves.
  const before = cloneSettingsValues(settingsSchema, runner.state.settings)
  await settingsTools.set_setting.handler(input, {
    runner,
    confirmation: question,
  } as unknown as ClientToolContext)
  const after = runner.state.settingsDraft
  // Goes through the top-level keys of the draft and starts each path with the key, which gives
  // paths such as `tasks.sizes.m.label`.
  const changes = (Object.keys(after) as (keyof AppSettings)[]).flatMap(name =>
    listSettingDifferences(before[name], after[name], [name]),
  )
  // `asked` is undefined if there was no question. Otherwise each detail becomes one line, such as
  // "Parallel agents per step: 2 → 3".
  return {
    asked: question?.details.map(({ label, value: text }) => `${label}: ${text}`),
    changed: changes.map(({ path }) => path.join('.')),
  }
}

// Each row has the key, the partial value, the expected lines of the question and the changed
// paths. List entries are matched by id: `[{ id: 'mail', name: 'Post' }]` renames one server and
// keeps `files`, although it isn't named. If both ids are given in another order, the order itself
// is the change, and the path is just `mcpServers`.
test.each([
  ['tasks', { maxAgentsPerStep: 3 }, ['Parallel agents per step: 2 → 3'], ['tasks.maxAgentsPerStep']],
  [
    'tasks',
    { sizes: [{ id: 'm', label: 'Middle' }] },
    ['Sizes › M › Label: M → Middle'],
    ['tasks.sizes.m.label'],
  ],
  [
    'notifications',
    { defaults: { script: { success: false } } },
    undefined,
    ['notifications.defaults.script.success'],
  ],
  ['inboxSources', { aiInput: false }, undefined, ['inboxSources.aiInput']],
  ['statusColors', { running: '#ABCDEF' }, undefined, ['statusColors.running']],
  [
    'gitWorktreeCopyPatterns',
    { allProjects: ['.env', '*.pem'] },
    undefined,
    ['gitWorktreeCopyPatterns.allProjects'],
  ],
  ['mcpServers', [{ id: 'mail', name: 'Post' }], ['Mail › Name: mail → Post'], ['mcpServers.mail.name']],
  [
    'mcpServers',
    [{ id: 'mail' }, { id: 'files' }],
    ['MCP servers: files, mail → mail, files'],
    ['mcpServers'],
  ],
])('an agent that sets a part of "%s" changes only %j', async (key, value, asked, changed) => {
  expect(await change(key, value)).toEqual({ asked, changed })
})
test('an agent removes an entry of a list by name', async () => {
  // `remove` takes out the entry with this id. The path ends at the entry, not at its fields, and
  // `files` stays.
  const { changed } = await change('mcpServers', [{ id: 'mail', remove: true }])
  expect(changed).toEqual(['mcpServers.mail'])
})
// Covers a wrong type, an unknown field, null for a group, an unknown group and text for a number.
// The third value is the path in the message, which goes as deep as the part that doesn't fit:
// `tasks.agents`, but `tasks` for null.
test.each([
  ['tasks', { maxAgentsPerStep: 'three' }, 'tasks.maxAgentsPerStep'],
  ['tasks', { agents: 3 }, 'tasks.agents'],
  ['tasks', null, 'tasks'],
  ['notifications', { runs: { success: false } }, 'notifications.runs'],
  ['terminalScrollbackLines', 'many', 'terminalScrollbackLines'],
])('an agent that sets "%s" to %j is told that this has no effect', async (key, value, named) => {
  await expect(change(key, value)).rejects.toThrow(`Invalid value for ${named}:`)
})
