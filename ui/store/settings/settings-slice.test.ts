import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { mergeSettings } from '@shared/settings/merge-settings.ts'
import { getActivePlatformAdapter, setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { offerCommands } from '@/settings/offered.ts'
import { buildSettingsUndoPatch, cloneSettings, normalizeAppSettings } from '@/settings/settings-snapshots.ts'
import { createAppState } from '../app/state.ts'
import { createSettingsSlice } from './settings-slice.ts'

interface Request {
  settings: AppSettings
  changed: string[]
  answer: () => Promise<void>
  fail: (message: string) => Promise<void>
}
let requests: Request[] = []
let stored: Partial<AppSettings> = {}
let scope = effectScope()
/** Whether the simulated backend replies immediately. Otherwise, the test answers each request. */
let answers = true

beforeEach(() => {
  vi.useFakeTimers()
  requests = []
  stored = {}
  answers = true
  scope = effectScope()
  const invoke = (_: string, payload: { settings: AppSettings; base: Partial<AppSettings> }) =>
    new Promise((resolve, reject) => {
      const { settings, base } = JSON.parse(JSON.stringify(payload)) as typeof payload
      const store = () => resolve((stored = mergeSettings(base, settings, stored) as AppSettings))
      const settle = async (act: () => void) => {
        act()
        await vi.advanceTimersByTimeAsync(0)
      }
      requests.push({
        settings,
        changed: Object.keys(base),
        answer: () => settle(store),
        fail: message => settle(() => reject(new Error(message))),
      })
      if (answers) store()
    })
  const adapter = { app: { hasBackend: true }, backend: { invoke } } as unknown as PlatformAdapter
  setActivePlatformAdapter(adapter)
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

function open() {
  const state = createAppState()
  state.settings = normalizeAppSettings({}, [])
  state.settingsDraft = cloneSettings(state.settings)
  state.ready = true
  const slice = scope.run(() => createSettingsSlice(state))!
  const changeElsewhere = (change: Partial<AppSettings>) => {
    stored = { ...stored, ...change }
    slice.applyCommittedSettings(stored)
  }
  return { state, slice, draft: () => state.settingsDraft, changeElsewhere }
}
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('saves once, half a second after the last change', async () => {
  const { state, slice, draft } = open()
  for (const prompt of ['a', 'ab', 'abc']) {
    draft().aiSystemPrompt = prompt
    await wait(300)
  }
  expect(requests).toHaveLength(0)
  expect(slice.settingsSaveStatus.value).toBe('pending')
  await wait(200)
  expect(requests.map(({ settings }) => settings.aiSystemPrompt)).toEqual(['abc'])
  expect(state.settings.aiSystemPrompt).toBe('abc')
  expect(slice.settingsSaveStatus.value).toBe('saved')
  await wait(5000)
  expect(requests).toHaveLength(1)
})

test('a failed save is retried until it succeeds, and the error is logged once', async () => {
  const { state, slice, draft } = open()
  answers = false
  draft().aiSystemPrompt = 'kept'
  await wait(500)
  await requests[0]!.fail('The disk is full.')
  expect(slice.settingsSaveStatus.value).toBe('error')
  await wait(10_000)
  await requests[1]!.fail('The disk is full.')
  await wait(10_000)
  await requests[2]!.answer()
  expect(state.settings.aiSystemPrompt).toBe('kept')
  expect(slice.settingsSaveStatus.value).toBe('saved')
  expect(state.logs.filter(({ message }) => message === 'The disk is full.')).toHaveLength(1)
})

test('edits made during a save survive its reply', async () => {
  const { slice, draft, changeElsewhere } = open()
  answers = false
  draft().aiSystemPrompt = 'first'
  void slice.flushSettingsAutosave()
  void slice.flushSettingsAutosave()
  await wait(0)
  expect(requests).toHaveLength(1)
  draft().aiSystemPrompt = 'second'
  changeElsewhere({ tabRailCollapsed: true })
  expect(draft().tabRailCollapsed).toBe(true)
  await requests[0]!.answer()
  expect(draft().aiSystemPrompt).toBe('second')
  expect(slice.settingsSaveStatus.value).toBe('pending')
})

test('editing a list entry keeps changes made elsewhere to other entries, and can be reverted during its save', async () => {
  const { draft, changeElsewhere } = open()
  const variable = (id: string, value: unknown) => ({ id, name: id, description: '', value })
  changeElsewhere({ globalVariables: [variable('a', 1), variable('b', 1)] })
  draft().globalVariables[0]!.name = 'mine'
  changeElsewhere({ globalVariables: [variable('a', 1), variable('b', 2), variable('c', 3)] })
  const all = [{ ...variable('a', 1), name: 'mine' }, variable('b', 2), variable('c', 3)]
  expect(draft().globalVariables).toEqual(all)

  answers = false
  await wait(500)
  draft().globalVariables[0]!.name = 'a'
  await requests[0]!.answer()
  expect(draft().globalVariables).toEqual([variable('a', 1), ...all.slice(1)])
})

test('concurrent saves only change their own settings, and a failed undo keeps the changes of others', async () => {
  const { state, slice, draft, changeElsewhere } = open()
  draft().aiSystemPrompt = 'one'
  await wait(500)
  answers = false
  draft().mobilePreview = true
  void slice.flushSettingsAutosave()
  await wait(0)
  // Another device changes a setting just before our save arrives. The event about that comes only after the reply to our save.
  stored = { ...stored, tabRailCollapsed: true }
  await requests.at(-1)!.answer()
  expect(stored).toMatchObject({ mobilePreview: true, tabRailCollapsed: true })

  void slice.undoSettings()
  await wait(0)
  changeElsewhere({ tabRailCollapsed: false, aiMaxRecentThreads: 7 })
  expect(state.settings).toMatchObject({ mobilePreview: false, aiMaxRecentThreads: 7 })
  await requests.at(-1)!.fail('disk full')
  for (const settings of [state.settings, draft()])
    expect(settings).toMatchObject({ mobilePreview: true, tabRailCollapsed: false, aiMaxRecentThreads: 7 })
})

test('a layout of the explorer trees that couldn’t be saved is saved later', async () => {
  const { state, slice } = open()
  answers = false
  const order = [...state.settings.explorerPanelLayout.order].reverse()
  void slice.persistExplorerPanelLayout({ order, hidden: [] })
  await wait(0)
  await requests[0]!.fail('disk full')
  expect(state.explorer.panelOrder).toEqual(order)
  answers = true
  await wait(10_000)
  expect(stored.explorerPanelLayout!.order).toEqual(order)
  expect(slice.settingsSaveStatus.value).toBe('saved')
})

test('an invalid or conflicting edit isn’t saved until it is fixed, and all others are at once', async () => {
  offerCommands(['newWorkspace', 'commandPalette', 'renameWorkspaceTab'])
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const { slice, draft } = open()
  vi.unstubAllGlobals()
  const saved = () => requests.map(({ changed }) => changed.join())
  draft().statusColors.idle = 'no colour'
  draft().statusColors.running = '#654321'
  draft().terminalScrollbackLines = Number.NaN
  draft().tabRailCollapsed = true
  await wait(1000)
  expect(slice.settingsSaveStatus.value).toBe('blocked')
  expect(saved()).toEqual(['statusColors,tabRailCollapsed'])
  expect([draft().statusColors.idle, draft().terminalScrollbackLines]).toEqual(['no colour', Number.NaN])
  draft().statusColors.idle = '#123456'
  draft().keyboardShortcuts = { newWorkspace: 'Mod+K', renameWorkspaceTab: 'F9' }
  await wait(1000)
  expect(slice.settingsSaveStatus.value).toBe('blocked')
  expect(requests.at(-1)!.settings.keyboardShortcuts).toEqual({ renameWorkspaceTab: 'F9' })
  draft().aiMaxTurns = 7
  // The page closes before the change is saved.
  page.dispatchEvent(new Event('pagehide'))
  expect(requests.at(-1)!.settings.aiMaxTurns).toBe(7)
})

test('a shortcut conflict that is already stored doesn’t block saving', async () => {
  offerCommands(['newWorkspace', 'commandPalette', 'renameWorkspaceTab', 'toggleExplorer'])
  const { draft, changeElsewhere } = open()
  const keyboardShortcuts = { newWorkspace: 'Mod+K' }
  changeElsewhere({ keyboardShortcuts })
  draft().keyboardShortcuts = { ...keyboardShortcuts, renameWorkspaceTab: 'F9' }
  await wait(1000)
  expect(requests).toHaveLength(1)
  draft().keyboardShortcuts = { ...keyboardShortcuts, toggleExplorer: 'F9', renameWorkspaceTab: 'F9' }
  await wait(1000)
  expect(requests).toHaveLength(1)
})

test('leaving the settings only drops the edits that block saving', async () => {
  offerCommands(['newWorkspace', 'commandPalette', 'renameWorkspaceTab'])
  const { slice, draft } = open()
  draft().statusColors.idle = 'no colour'
  draft().keyboardShortcuts = { newWorkspace: 'Mod+K', renameWorkspaceTab: 'Mod+Shift+A' }
  draft().tabRailCollapsed = true
  expect(slice.dropInvalidSettings()).toEqual([
    expect.any(String),
    '“Create workspace” has its former shortcut again: “Command palette” had the same.',
  ])
  void slice.flushSettingsAutosave()
  await wait(0)
  expect(requests).toHaveLength(1)
  expect(requests[0]!.changed.toSorted()).toEqual(['keyboardShortcuts', 'tabRailCollapsed'])
  expect(requests[0]!.settings.keyboardShortcuts).toEqual({ renameWorkspaceTab: 'Mod+Shift+A' })
})

test('a paired device takes back what only the computer may change, says so, and saves the rest', async () => {
  Object.assign(getActivePlatformAdapter().app, { isRemoteControlClient: true })
  const { state, slice, draft } = open()
  Object.assign(draft(), { acpV2: true, aiMaxTurns: 9, interfaceZoom: 1.5 })
  await slice.flushSettingsAutosave()
  expect(draft()).toMatchObject({ acpV2: false, aiMaxTurns: null, interfaceZoom: 1.5 })
  expect(requests.map(({ changed }) => changed)).toEqual([['interfaceZoom']])
  expect(state.error).toContain('only be changed on the computer')
  expect(slice.settingsSaveStatus.value).toBe('saved')
})

test('undo on a paired device leaves alone what it got to see only later', async () => {
  Object.assign(getActivePlatformAdapter().app, { isRemoteControlClient: true })
  const { state, slice, draft, changeElsewhere } = open()
  draft().interfaceZoom = 1.5
  await slice.flushSettingsAutosave()
  const lists = {
    globalVariables: [{ id: 'v', name: 'TOKEN', description: '', value: 'x' }],
    customAgents: [{ id: 'custom-a', name: 'A', command: 'a', args: [], env: {}, icon: null }],
  }
  changeElsewhere({ ...lists, remoteControlPermissions: { allowTerminals: true } as never })
  expect(slice.settingsUndoDepth.value).toBe(1)
  await slice.undoSettings()
  expect(state.settings.interfaceZoom).toBe(1)
  expect([state.settings, stored]).toMatchObject([lists, lists])
})

test('undo reverts the last edit even before it was saved, and redo applies it again', async () => {
  const { state, slice, draft } = open()
  draft().aiSystemPrompt = 'one'
  await wait(500)
  draft().aiSystemPrompt = 'two'
  draft().aiModelRecents = { a: ['m'] }
  await nextTick()
  await slice.undoSettings()
  expect(state.settings.aiSystemPrompt).toBe('one')
  expect(state.settings.aiModelRecents).toEqual({ a: ['m'] })
  await slice.redoSettings()
  expect([state.settings.aiSystemPrompt, draft().aiSystemPrompt]).toEqual(['two', 'two'])
  expect(requests.at(-1)!.settings.aiSystemPrompt).toBe('two')
  expect(slice.settingsLog.value.map(({ source }) => source)).toEqual(['user', 'user'])
})

test('undo of an edit that can’t be saved keeps the saved settings and the edits it blocked', async () => {
  const { state, slice, draft } = open()
  draft().aiSystemPrompt = 'one'
  await wait(500)
  draft().statusColors.idle = 'no colour'
  draft().tabRailCollapsed = true
  await slice.undoSettings()
  await wait(500)
  expect(draft()).toEqual(state.settings)
  expect(state.settings.tabRailCollapsed).toBe(true)
  expect([state.settings.aiSystemPrompt, slice.settingsSaveStatus.value]).toEqual(['one', 'saved'])
})

test('undo and redo keep what was changed elsewhere while this device was offline', async () => {
  const { state, slice, draft } = open()
  const changeMeanwhile = (change: Partial<AppSettings>) => {
    stored = { ...stored, ...change }
    slice.applyCommittedSettings(stored, { recordHistory: false })
  }
  draft().aiSystemPrompt = 'one'
  await wait(500)
  changeMeanwhile({ tabRailCollapsed: true })
  await slice.undoSettings()
  expect([state.settings.aiSystemPrompt, state.settings.tabRailCollapsed]).toEqual(['', true])
  changeMeanwhile({ tabRailCollapsed: false })
  await slice.redoSettings()
  expect([state.settings.aiSystemPrompt, state.settings.tabRailCollapsed]).toEqual(['one', false])
})

test('an undo that cannot be saved leaves everything as it was', async () => {
  const { state, slice, draft } = open()
  draft().aiSystemPrompt = 'one'
  await wait(500)
  answers = false
  const undone = slice.undoSettings()
  await wait(0)
  expect(state.settings.aiSystemPrompt).toBe('')
  draft().tabRailCollapsed = true
  await requests.at(-1)!.fail('disk full')
  await undone
  expect(state.settings.aiSystemPrompt).toBe('one')
  expect([draft().aiSystemPrompt, draft().tabRailCollapsed]).toEqual(['one', true])
  expect([slice.canUndoSettings.value, slice.canRedoSettings.value]).toEqual([true, false])
  expect([slice.settingsSaveStatus.value, state.error]).toEqual(['error', 'disk full'])
})

test('a failed save keeps the edits; the next one saves them', async () => {
  const { state, slice, draft } = open()
  answers = false
  draft().aiSystemPrompt = 'kept'
  await wait(500)
  await requests[0]!.fail('disk full')
  expect([slice.settingsSaveStatus.value, draft().aiSystemPrompt]).toEqual(['error', 'kept'])
  answers = true
  await slice.flushSettingsAutosave({ source: 'import' })
  expect([slice.settingsSaveStatus.value, state.settings.aiSystemPrompt]).toEqual(['saved', 'kept'])
  expect(slice.settingsLog.value[0]).toMatchObject({ source: 'import', after: { aiSystemPrompt: 'kept' } })
})

test('a save that hangs is reported, doesn’t block others, and can be retried', async () => {
  const { slice, draft } = open()
  answers = false
  draft().aiSystemPrompt = 'slow'
  const flushed = slice.flushSettingsAutosave()
  await wait(30_000)
  await flushed
  expect(slice.settingsSaveStatus.value).toBe('stalled')
  answers = true
  await slice.flushSettingsAutosave()
  expect(requests).toHaveLength(2)
  await requests[0]!.answer()
  expect(slice.settingsSaveStatus.value).toBe('saved')
})

test('the layout of the explorer trees is saved without an unfinished edit, also during another save', async () => {
  const { state, slice, draft } = open()
  answers = false
  draft().aiSystemPrompt = 'edit'
  void slice.flushSettingsAutosave()
  await wait(0)
  draft().aiSystemPrompt = 'unfinished'
  const order = [...state.settings.explorerPanelLayout.order].reverse()
  void slice.persistExplorerPanelLayout({ order, hidden: [] })
  expect(state.explorer.panelOrder).toEqual(order)
  await requests[0]!.answer()
  await requests[1]!.answer()
  expect(stored).toMatchObject({ aiSystemPrompt: 'edit', explorerPanelLayout: { order } })
  expect([state.explorer.panelOrder, draft().explorerPanelLayout.order]).toEqual([order, order])
  expect(draft().aiSystemPrompt).toBe('unfinished')
})

test('an edit made just before the page closes is sent at once, even during another save', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const { slice, draft } = open()
  vi.unstubAllGlobals()
  answers = false
  draft().aiSystemPrompt = 'one'
  void slice.flushSettingsAutosave()
  await wait(0)
  draft().aiSystemPrompt = 'two'
  page.dispatchEvent(new Event('pagehide'))
  expect(requests.map(({ settings }) => settings.aiSystemPrompt)).toEqual(['one', 'two'])
})

test('removing a project also removes its unsaved settings', async () => {
  const { state, slice, draft } = open()
  state.data.projects = [{ id: 'p' } as Project]
  await nextTick()
  draft().projectAutoRescanOverrides = { p: false }
  await wait(500)
  state.data.projects = []
  await wait(0)
  expect(slice.settingsSaveStatus.value).toBe('saved')
  expect(draft().projectAutoRescanOverrides).toEqual({})
})

test('a reset clears the history, and a reply to an earlier save changes nothing', async () => {
  const { state, slice, draft } = open()
  draft().aiSystemPrompt = 'one'
  await wait(500)
  answers = false
  draft().aiSystemPrompt = 'two'
  const flushed = slice.flushSettingsAutosave()
  await wait(0)
  slice.resetSettingsSession()
  await flushed
  await requests.at(-1)!.answer()
  expect(state.settings.aiSystemPrompt).toBe('one')
  expect(slice.canUndoSettings.value).toBe(false)
  expect(slice.settingsLog.value).toEqual([])
})

test('the log keeps the last hundred changes, and a single one can be undone unless it was changed since', async () => {
  const { state, slice, draft } = open()
  for (let count = 1; count <= 101; count++) {
    draft().aiMaxRecentThreads = count + 10
    await slice.flushSettingsAutosave()
  }
  expect(slice.settingsLog.value).toHaveLength(100)
  const [change] = slice.settingsLog.value
  expect(change!.id).toBe(101)
  expect(buildSettingsUndoPatch(change!, state.settings)).toEqual({
    patch: { aiMaxRecentThreads: 110 },
    changedSince: [],
  })
  expect(buildSettingsUndoPatch(slice.settingsLog.value[1]!, state.settings)).toEqual({
    patch: {},
    changedSince: ['aiMaxRecentThreads'],
  })
  for (let count = 0; count < 101; count++) await slice.undoSettings()
  expect(state.settings.aiMaxRecentThreads).toBe(11)
})
