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
const write = (includeMachine: boolean) =>
  serializeSettingsFile(buildSettingsFile(custom, { includeMachine, appVersion: '1.0.0', now: new Date(0) }))

describe('settings file', () => {
  it('never contains secrets, and machine-specific settings only if requested', () => {
    expect(write(true)).not.toContain('secret')
    expect(write(true)).toContain('"interfaceZoom": 1.5')
    expect(write(false)).not.toContain('interfaceZoom')
  })

  it('imports only the selected settings', () => {
    const plan = buildSettingsImportPlan(write(true), defaults, here)
    const changes = plan.changes.map(({ key, machine }) => [key, machine])
    expect(changes).toEqual([
      ['neutralTone', false],
      ['interfaceZoom', true],
      ['terminalScrollbackLines', false],
      ['mcpServers', false],
    ])
    expect(plan.ignoredKeys).toEqual([])
    expect(settingsImportPatch(plan, ['neutralTone'])).toEqual({ neutralTone: 'warm' })
  })

  it("restores a server's secrets only if its address is the same", () => {
    const same = buildSettingsImportPlan(write(false), custom, here)
    expect(same.changes).toEqual([])
    const moved = write(false).replace('https://a.example', 'https://b.example')
    expect(JSON.stringify(buildSettingsImportPlan(moved, custom, here).changes)).not.toContain('secret')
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

  it.each([
    ['{', 'not an Orvo'],
    ['{"format":"orvo-settings","version":2,"settings":[]}', 'not an Orvo'],
    ['{"format":"orvo-settings","version":3,"settings":{}}', 'newer version'],
    ['{"format":"orvo-settings","version":"2","settings":{}}', 'unknown version'],
  ])('is refused when it is %s', (text, reason) => {
    expect(() => parseSettingsFile(text)).toThrow(reason)
  })
})
