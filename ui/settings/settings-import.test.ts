/*
 * Takes settings through a whole round trip: they are exported to text, the text is planned
 * against some current settings, and chosen keys of the plan become a patch. The cases share
 * fixtures in which `custom` is the richly filled side and `defaults` the empty one. Cases about
 * the present format get their text from `write`, while old and refused files are written by hand.
 */
import { describe, expect, it } from 'vitest'
import { normalizeSettings } from './schema-engine.ts'
import { buildSettingsFile, serializeSettingsFile } from './settings-file.ts'
import { buildSettingsImportPlan, parseSettingsFile, settingsImportPatch } from './settings-import.ts'
import { settingsSchema } from './settings-schema.ts'

const defaults = normalizeSettings(settingsSchema, {})
const here = { validProjectIds: [], isRemoteControlClient: false }
const server = {
  id: 'one',
  name: 'One',
  transport: { kind: 'http', url: 'https://a.example', headers: { Authorization: 'secret' } },
}
const custom = normalizeSettings(settingsSchema, {
  brandMigration: 1,
  neutralTone: 'warm',
  interfaceZoom: 1.5,
  terminalScrollbackLines: 5000,
  mcpServers: [server],
  globalVariables: [{ id: 'v', name: 'TOKEN', value: 'secret' }],
})
const write = (includeMachine: boolean, settings = custom, isRemoteControlClient = false) =>
  serializeSettingsFile(
    buildSettingsFile(settings, {
      includeMachine,
      isRemoteControlClient,
      appVersion: '1.0.0',
      now: new Date(0),
    }),
  )

describe('settings file', () => {
  it('never contains secrets, and machine-specific settings only if requested', () => {
    // `custom` has the word in a server header and in a global variable, so one search covers both
    // places.
    expect(write(true)).not.toContain('secret')
    expect(write(true)).toContain('"interfaceZoom": 1.5')
    expect(write(false)).not.toContain('interfaceZoom')
  })

  it('imports only the selected settings', () => {
    const plan = buildSettingsImportPlan(write(true), defaults, here)
    const changes = plan.changes.map(({ key, machine }) => [key, machine])
    // The order counts as well: the plan follows the order of the keys in the file.
    expect(changes).toEqual([
      ['neutralTone', false],
      ['interfaceZoom', true],
      ['terminalScrollbackLines', false],
      ['mcpServers', false],
    ])
    // An empty list means that the export wrote no key that the import would have to skip.
    // `globalVariables` isn't among the changes either, although it was set in `custom`.
    expect(plan.ignoredKeys).toEqual([])
    expect(settingsImportPatch(plan, ['neutralTone'])).toEqual({ neutralTone: 'warm' })
  })

  it("restores a server's secrets only if its address is the same", () => {
    // The file lacks the header's value. The import takes it from the current settings, so nothing
    // differs.
    const same = buildSettingsImportPlan(write(false), custom, here)
    expect(same.changes).toEqual([])
    // The server keeps its id but gets another address, so a match by id alone must not be enough
    // to restore the header.
    const moved = write(false).replace('https://a.example', 'https://b.example')
    expect(JSON.stringify(buildSettingsImportPlan(moved, custom, here).changes)).not.toContain('secret')
  })

  it('contains no lists that a device may not see', () => {
    const seen = normalizeSettings(settingsSchema, {})
    expect(write(false, seen, true)).not.toMatch(
      /mcpServers|customAgents|enabledRegistryAgents|agentProfiles/,
    )
    // The same settings without the remote flag do contain the list, so its absence above comes
    // from the flag.
    expect(write(false, seen)).toContain('mcpServers')
  })

  it('removes nothing that the file lacks, and names what it replaces', () => {
    const agent = (id: string, command: string, env = {}) => ({
      id,
      name: `Agent ${id}`,
      command,
      args: [],
      env,
      icon: null,
    })
    const kept = agent('a', 'one', { KEY: 'x' })
    const now = normalizeSettings(settingsSchema, {
      mcpServers: [server],
      customAgents: [kept, agent('b', 'two')],
      gitWorktreeCopyPatterns: { allProjects: ['.env'], projectOverrides: { shop: ['*.local'] } },
    })
    const other = normalizeSettings(settingsSchema, {
      neutralTone: 'warm',
      customAgents: [agent('b', 'other'), agent('c', 'three')],
      gitWorktreeCopyPatterns: { allProjects: ['.npmrc'], projectOverrides: { till: ['*.pem'] } },
    })
    // Both projects have to be valid, because normalization may drop the overrides of others.
    const here = { validProjectIds: ['shop', 'till'], isRemoteControlClient: false }
    const plan = buildSettingsImportPlan(write(true, other), now, here)
    // Agent a stays because the file lacks it, and agent b is replaced. Patterns have no ids, so
    // their list is replaced as a whole and `.env` is lost.
    expect(plan.changes.map(({ key, lost }) => [key, lost])).toEqual([
      ['neutralTone', []],
      ['customAgents', ['Agent b']],
      ['gitWorktreeCopyPatterns', ['.env']],
    ])
    expect(settingsImportPatch(plan, ['customAgents', 'gitWorktreeCopyPatterns'])).toEqual({
      customAgents: [kept, agent('b', 'other'), agent('c', 'three')],
      gitWorktreeCopyPatterns: {
        allProjects: ['.npmrc'],
        projectOverrides: { shop: ['*.local'], till: ['*.pem'] },
      },
    })
  })

  it('imports files of the older version', () => {
    const settings = {
      autoRescanProjectTasks: false,
      notifications: { defaults: { task: { failure: false } } },
    }
    const text = JSON.stringify({ format: 'orvo-settings', version: 1, settings })
    const { changes } = buildSettingsImportPlan(text, defaults, here)
    expect(changes.map(({ key }) => key).toSorted()).toEqual(['autoRescanProjectScripts', 'notifications'])
  })

  // The rows fail at different checks: broken JSON, settings that aren't a record, a version that
  // is too high, and a version given as text.
  it.each([
    ['{', 'not an Orvo'],
    ['{"format":"orvo-settings","version":2,"settings":[]}', 'not an Orvo'],
    ['{"format":"orvo-settings","version":3,"settings":{}}', 'newer version'],
    ['{"format":"orvo-settings","version":"2","settings":{}}', 'unknown version'],
  ])('is refused when it is %s', (text, reason) => {
    expect(() => parseSettingsFile(text)).toThrow(reason)
  })
})
