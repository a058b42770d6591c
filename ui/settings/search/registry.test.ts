/*
 * Checks the real settings rows against the settings schema and the Vue components of the settings
 * pages. The rows are built once, from default settings with optional features switched on, and
 * shared by the cases. They are then looked up by setting, compared with the fields in the
 * components, reset, and turned into texts. A new field on a page without a row for the search
 * makes these tests fail.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { normalizeSettings } from '../schema-engine.ts'
import { settingsSchema } from '../settings-schema.ts'
import { describeSettingsChange } from './describe-change.ts'
import {
  createSettingsSearchContext,
  isSettingsEntryModified,
  listResettableSettingsEntries,
  resetSettingsEntries,
  settingsEntryValueText,
} from './entry.ts'
import { collectSettingsSearchEntries, findSettingsEntriesForKey } from './registry.ts'

const defaults = normalizeSettings(settingsSchema, {})
/**
 * Some rows exist only while their feature is on. These two flags bring in the rows for disk space
 * and extensions.
 */
const everything = { ...defaults, diskSpaceUi: true, extensionsEnabled: true }
const entries = collectSettingsSearchEntries(createSettingsSearchContext(everything))
const entry = (id: string) => entries.find(one => one.id === id)!

describe('settings search entries', () => {
  it('have unique ids, and are unmodified by default', () => {
    expect(new Set(entries.map(({ id }) => id)).size).toBe(entries.length)
    expect(entries.filter(one => isSettingsEntryModified(one, defaults))).toEqual([])
  })

  it('cover every setting that can be edited on a page', () => {
    // Several rows share this key. They come in the order in which pages and rows are listed, so
    // the notifications page precedes the inbox.
    const found = findSettingsEntriesForKey('notifications', entries).map(({ id }) => id)
    expect(found.slice(0, 4)).toEqual([
      'notifications.runs',
      'notifications.pull-requests',
      'notifications.tasks',
      'inbox.usage',
    ])
    // The row for rail buttons on the appearance page has this key too. The AI usage page is
    // listed earlier, so its row must win.
    expect(findSettingsEntriesForKey('aiUsageRailButton', entries)[0]!.id).toBe('ai-usage.rail-button')
  })

  it('cover every row of the pages', () => {
    const pages = join(import.meta.dirname, '../../components/Settings')
    // Reads the ids from plain `field="…"` attributes. The pattern wants white space before the
    // name, so bound attributes such as `:field` are left out.
    const rows = readdirSync(pages, { recursive: true, encoding: 'utf8' })
      .filter(name => name.endsWith('.vue'))
      .flatMap(name => [...readFileSync(join(pages, name), 'utf8').matchAll(/\sfield="([^"]+)"/g)])
      .map(([, field]) => field!)
    // The rows found under either provider are put into one set, so a field needs a row under only
    // one of them.
    const feeds = (['github', 'generic'] as const).map(provider => ({
      ...everything,
      updates: { ...defaults.updates, provider },
    }))
    const known = new Set(
      feeds.flatMap(settings => {
        const context = createSettingsSearchContext(settings)
        // Forces the rows that depend on the platform, such as the one for interface zoom,
        // wherever the tests run.
        const desktop = { ...context, interfaceZoomSupported: true, desktopWindowSupported: true }
        return collectSettingsSearchEntries(desktop).map(({ id }) => id)
      }),
    )
    // If the attribute were renamed, no fields would be found and the next check would pass on an
    // empty list.
    expect(rows.length).toBeGreaterThan(50)
    expect(rows.filter(field => !known.has(field))).toEqual([])
  })

  it('reset exactly their own settings', () => {
    // Changes two members of one object, a shortcut that is replaced, a shortcut set to null, and
    // a nested step mode. Each must be traced to its own row.
    const changed = normalizeSettings(settingsSchema, {
      ...defaults,
      inboxSources: { ...defaults.inboxSources, scripts: false, checksFailed: false },
      keyboardShortcuts: { closeCurrentTab: 'Mod+Q', newWorkspace: null },
      tasks: { ...defaults.tasks, maxAgentsPerStep: 7, stepModes: { planning: 'human' } },
    })
    const modified = listResettableSettingsEntries(entries, changed, false).map(({ id }) => id)
    expect(modified.toSorted()).toEqual([
      'inbox.checks-failed',
      'inbox.scripts',
      'shortcuts.close-current-tab',
      'shortcuts.new-workspace',
      'tasks.max-agents-per-step',
      'tasks.step-planning',
    ])
    const some = ['inbox.scripts', 'shortcuts.new-workspace', 'tasks.max-agents-per-step'].map(entry)
    // The reset returns a partial settings object, which is laid over the current one. Nested
    // objects are replaced whole, so they must still carry the changes of rows that weren't reset.
    const next = { ...changed, ...resetSettingsEntries(some, changed) }
    expect(next.inboxSources).toEqual({ ...defaults.inboxSources, checksFailed: false })
    // Resetting removes the member for `newWorkspace` instead of leaving it null, while the other
    // shortcut stays changed.
    expect(next.keyboardShortcuts).toEqual({ closeCurrentTab: 'Mod+Q' })
    expect(next.tasks).toEqual({ ...changed.tasks, maxAgentsPerStep: defaults.tasks.maxAgentsPerStep })
  })

  it('describe values', () => {
    const texts = [
      [entry('terminal.scrollback'), {}, '900 lines'],
      [entry('disk-space.shared-cargo-target'), { diskSpaceSharedCargoTarget: 'perProject' }, 'Per project'],
      [entry('general.glance-expand'), {}, 'Open in new workspace'],
      [entry('git.clone-directory'), {}, 'None'],
      [entry('appearance.rail-buttons'), {}, 'Customized'],
    ] as const
    for (const [one, changes, text] of texts)
      expect(settingsEntryValueText(one, { ...defaults, ...changes })).toBe(text)
  })
})

it('describes a change in the terms of the settings pages', () => {
  const scrollback = describeSettingsChange(
    {
      keys: ['terminalScrollbackLines'],
      before: { terminalScrollbackLines: 900 },
      after: { terminalScrollbackLines: 1000 },
    },
    defaults,
    entries,
  )
  expect(scrollback).toMatchObject({ title: 'Terminal › Scrollback', summary: '900 lines → 1000 lines' })
  const shortcuts = describeSettingsChange(
    {
      keys: ['keyboardShortcuts'],
      before: { keyboardShortcuts: {} },
      after: { keyboardShortcuts: { newWorkspace: 'F9', commandPalette: 'F8' } },
    },
    defaults,
    entries,
  )
  // Two shortcuts changed: the title names one and counts the other. The named one is the second
  // member of `after`, so the order there doesn't decide.
  expect(shortcuts.title).toBe('Keyboard shortcuts › Command palette +1')
  const unlisted = { keys: ['aiModelFavorites' as const], before: {}, after: {} }
  expect(describeSettingsChange(unlisted, defaults, entries).title).toBe('AI model favorites')
})
