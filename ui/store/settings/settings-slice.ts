import { toErrorMessage } from '@shared/errors.ts'
import type { ExplorerTreeLayout } from '@shared/explorer-trees.ts'
import { mergeChanges } from '@shared/merge-edited-records.ts'
import { mayDeviceChange } from '@shared/remote-control/setting-rights.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed, type ComputedRef, ref, shallowRef, toRaw, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { changedSettingsKeys, settingsForSubmit, settingValuesEqual } from '@/settings/schema-engine.ts'
import {
  createSettingsHistory,
  type SettingsChange,
  type SettingsChangeSource,
} from '@/settings/settings-history.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import {
  cloneSettings,
  normalizeAppSettings,
  pickSettings,
  SETTINGS_AUTOSAVE_DEBOUNCE_MS,
  settingsEqual,
} from '@/settings/settings-snapshots.ts'
import { getShortcutCommandLabel } from '@/settings/shortcuts/command-labels.ts'
import { shortcutCommands } from '@/settings/shortcuts/shortcut-commands.ts'
import { findSettingsShortcutConflicts } from '@/settings/shortcuts/shortcut-conflicts.ts'
import { getShortcutEnvironment } from '@/settings/shortcuts/shortcut-environment.ts'
import { validateSettings } from '@/settings/validate-settings.ts'
import { recordError } from '../app/app-log.ts'
import { createRetryLadder } from '../app/retry-ladder.ts'
import { createSettingsSaveQueue, type SaveJob } from './settings-save-queue.ts'

export type SettingsSaveStatus = 'blocked' | 'stalled' | 'saving' | 'error' | 'pending' | 'saved'

interface CommitOptions {
  recordHistory?: boolean
  source?: SettingsChangeSource
  /** If the record is the backend's reply to a save, the settings that were sent. */
  answerTo?: AppSettings
}
export interface SettingsSlice {
  /** Applies settings that the backend has stored: the reply to a save, or a change from another device. Unsaved edits stay. */
  applyCommittedSettings: (record: unknown, options?: CommitOptions) => void
  /** Saves the edited settings immediately. Never rejects: `settingsSaveStatus` shows the result. */
  flushSettingsAutosave: (options?: { source?: SettingsChangeSource }) => Promise<void>
  /** Reverts only invalid edits, which can't be saved. Returns what was wrong with them. */
  dropInvalidSettings: () => string[]
  syncSettingsDraftFromSaved: () => void
  /** Changes the order and visibility of the explorer's panels, and saves that immediately. Other edits aren't saved. */
  persistExplorerPanelLayout: (layout: ExplorerTreeLayout) => Promise<void>
  undoSettings: () => Promise<void>
  redoSettings: () => Promise<void>
  canUndoSettings: ComputedRef<boolean>
  settingsUndoDepth: ComputedRef<number>
  canRedoSettings: ComputedRef<boolean>
  settingsAfterUndo: ComputedRef<AppSettings | null>
  settingsAfterRedo: ComputedRef<AppSettings | null>
  settingsLog: ComputedRef<readonly SettingsChange[]>
  settingsSaveStatus: ComputedRef<SettingsSaveStatus>
  /** Clears the undo history and cancels all saves. Called when the state is reset. */
  resetSettingsSession: () => void
}

export function createSettingsSlice(state: AppState): SettingsSlice {
  const history = createSettingsHistory()
  const queue = createSettingsSaveQueue(settingsEqual)
  const failure = ref('')
  const retry = createRetryLadder(() => void flushSettingsAutosave())
  /** Source of the change that is being saved. Null for undo and redo. */
  let savingFor: SettingsChangeSource | null | undefined

  const projectIds = () => state.data.projects.map(({ id }) => id)
  const findClashes = (settings: AppSettings) =>
    findSettingsShortcutConflicts(settings.keyboardShortcuts, getShortcutEnvironment(settings)).errors
  /**
   * Shortcuts that conflict because of an unsaved edit. Only these can't be saved. Conflicts in stored settings may come from
   * another device: a shortcut that is free on the desktop may be taken in a browser.
   */
  const clashingShortcuts = computed(() => {
    const stored = findClashes(state.settings)
    const added = Object.entries(findClashes(state.settingsDraft)).map(
      ([id, others]) => [id, others.filter(other => !stored[id]?.includes(other))] as const,
    )
    return Object.fromEntries(added.filter(([, others]) => others.length))
  })
  const issues = computed(() => validateSettings(state.settingsDraft))
  const blocked = computed(() => issues.value.length > 0 || Object.keys(clashingShortcuts.value).length > 0)
  /** The stored values of all fields with an invalid edit. */
  const formerValues = computed((): Partial<AppSettings> => {
    const { settings, settingsDraft: draft } = state
    const former: Record<string, unknown> = {}
    for (const { name } of issues.value) {
      const [key, part] = name.split('.') as [keyof AppSettings, string?]
      const stored = settings[key] as Record<string, unknown>
      former[key] = part ? { ...(former[key] ?? (draft[key] as object)), [part]: stored[part] } : stored
    }
    const clashing = Object.keys(clashingShortcuts.value)
    if (clashing.length) {
      const kept = Object.entries(draft.keyboardShortcuts).filter(([id]) => !clashing.includes(id))
      const before = Object.entries(settings.keyboardShortcuts).filter(([id]) => clashing.includes(id))
      former.keyboardShortcuts = Object.fromEntries([...kept, ...before])
    }
    return former
  })
  /** The edited settings. Fields with an invalid edit keep their stored value until it is corrected. */
  const submitted = computed(() => {
    const valid = { ...state.settingsDraft, ...formerValues.value }
    return settingsForSubmit(settingsSchema, normalizeAppSettings(valid, projectIds()))
  })
  /** Settings in the backend, if `state.settings` already has newer changes. Otherwise null. */
  const behind = shallowRef<AppSettings | null>(null)
  const stored = computed(() =>
    behind.value ? normalizeAppSettings(behind.value, projectIds()) : toRaw(state.settings),
  )
  const dirty = computed(() => !settingsEqual(submitted.value, stored.value))
  const merge = mergeChanges as (base: AppSettings, mine: AppSettings, now: AppSettings) => AppSettings

  const mayChange = (key: keyof AppSettings, { remoteControlPermissions }: AppSettings) =>
    !isRemoteControlClient() || mayDeviceChange(key, remoteControlPermissions)
  function commit(next: AppSettings): void {
    state.settings = next
    state.explorer.panelOrder = [...next.explorerPanelLayout.order]
  }
  const applyCommittedSettings: SettingsSlice['applyCommittedSettings'] = (record, options = {}) => {
    const incoming = normalizeAppSettings(record, projectIds())
    const before = toRaw(state.settings)
    const next = behind.value ? merge(stored.value, before, incoming) : incoming
    if (options.answerTo) {
      // Changes from elsewhere are applied first, so that they become a step of their own in the undo history.
      const own = changedSettingsKeys(settingsSchema, stored.value, options.answerTo)
      putInForce({ ...next, ...pickSettings(before, own) }, {})
    }
    behind.value = settingsEqual(next, incoming) ? null : incoming
    putInForce(next, options)
  }
  function putInForceUnsaved(next: AppSettings, options: CommitOptions = {}): void {
    behind.value ??= toRaw(state.settings)
    putInForce(next, options)
  }
  function putInForce(next: AppSettings, options: CommitOptions): void {
    const before = toRaw(state.settings)
    const changed = changedSettingsKeys(settingsSchema, before, next)
    if (!changed.length) return
    // Settings that a device may not change can't be undone there. The device also gets some lists only with a permission, and
    // undo would then empty them on the computer.
    const fixed = changed.filter(key => !mayChange(key, before) || !mayChange(key, next))
    if (options.recordHistory !== false && savingFor !== null) {
      const known = { ...before, ...pickSettings(next, fixed) }
      history.keep(pickSettings(next, fixed))
      history.recordTransition(known, next, options.source ?? savingFor ?? 'user')
    } else history.keep(pickSettings(next, changed))
    const now = pickSettings(next, changed)
    const merged = mergeChanges(
      pickSettings(options.answerTo ?? before, changed),
      pickSettings(toRaw(state.settingsDraft), changed),
      now,
    ) as typeof now
    const others = changed.filter(key => !settingValuesEqual(state.settingsDraft[key], merged[key]))
    Object.assign(state.settingsDraft, pickSettings({ ...next, ...merged }, others))
    commit(next)
  }

  /**
   * Sends the settings with `base`, the former values of those that were edited. The backend changes only these, and so keeps
   * changes from elsewhere that this page hasn't received yet.
   */
  function send(wanted: AppSettings): Promise<AppSettings> {
    const changed = changedSettingsKeys(settingsSchema, stored.value, wanted)
    return invokeBackend('save_settings', {
      settings: cloneSettings(wanted),
      base: pickSettings(stored.value, changed),
    })
  }
  /**
   * Returns a job for the save queue. `wanted` is called when the job starts, and returns the settings to save. `undo` is called
   * after a failure.
   */
  function createSave(
    source: SettingsChangeSource | null,
    wanted: () => AppSettings | null,
    undo: () => void = () => {},
  ): SaveJob {
    return async isCurrent => {
      const answerTo = wanted()
      if (!answerTo) return
      savingFor = source
      const before = failure.value
      failure.value = ''
      try {
        const record = await send(answerTo)
        retry.succeeded()
        if (isCurrent()) applyCommittedSettings(record, { source: source ?? undefined, answerTo })
      } catch (error) {
        if (!isCurrent()) return
        undo()
        failure.value = toErrorMessage(error)
        if (failure.value !== before) recordError(state, 'settings', error)
        retry.schedule()
      } finally {
        if (isCurrent()) savingFor = undefined
      }
    }
  }

  /** Reverts what a paired device may not change. The backend would ignore it, and it would always seem to be unsaved. */
  function revertFixed(): void {
    const keys = changedSettingsKeys(settingsSchema, stored.value, submitted.value)
    const fixed = keys.filter(key => !mayChange(key, state.settings))
    if (!fixed.length) return
    Object.assign(state.settingsDraft, pickSettings(cloneSettings(state.settings), fixed))
    recordError(state, 'settings', new Error('This setting can only be changed on the computer.'))
  }
  let autosave: ReturnType<typeof setTimeout> | undefined
  async function flushSettingsAutosave({ source = 'user' as SettingsChangeSource } = {}): Promise<void> {
    clearTimeout(autosave)
    if (!state.ready) return
    revertFixed()
    if (!dirty.value && !queue.pending.value) {
      failure.value = ''
      return
    }
    const record = cloneSettings(submitted.value)
    if (!hasBackend()) return putInForceUnsaved(record, { source })
    await queue.enqueue(
      createSave(source, () => (state.ready ? cloneSettings(submitted.value) : null)),
      record,
    )
  }
  function scheduleAutosave(): void {
    clearTimeout(autosave)
    autosave = setTimeout(() => void flushSettingsAutosave(), SETTINGS_AUTOSAVE_DEBOUNCE_MS)
  }
  watch(() => state.settingsDraft, scheduleAutosave, { deep: true })
  // After a restart of the backend, saves the edits that the old process hasn't stored.
  watch(
    () => state.settingsHydrated,
    hydrated => hydrated && scheduleAutosave(),
  )
  // Removes the settings of a deleted project immediately. Otherwise, there would always seem to be unsaved edits.
  watch(
    () => projectIds().join('\n'),
    () => putInForce(normalizeAppSettings(state.settings, projectIds()), { recordHistory: false }),
  )
  // While the page closes, it gets no more replies. Unsaved edits are therefore sent without waiting for the queue.
  function saveBeforeLeaving(): void {
    // Some fields only apply their value when they lose the focus.
    if (state.settingsOpen) (document.activeElement as HTMLElement | null)?.blur()
    if (!state.ready || !hasBackend() || (!dirty.value && !queue.pending.value)) return
    send(submitted.value).catch(() => {})
  }
  if (typeof window !== 'undefined') window.addEventListener('pagehide', saveBeforeLeaving)

  async function step(direction: 'Undo' | 'Redo'): Promise<void> {
    // The last edit is saved first, because only saved edits can be undone. If saving fails, undo discards the edit instead.
    if (dirty.value || queue.pending.value) await flushSettingsAutosave()
    // An invalid edit isn't saved, so undo only reverts that.
    if (direction === 'Undo' && blocked.value) return void dropInvalidSettings()
    if (direction === 'Undo' && !settingsEqual(submitted.value, state.settings)) {
      state.settingsDraft = cloneSettings(state.settings)
      return
    }
    const before = toRaw(state.settings)
    const draft = cloneSettings(state.settingsDraft)
    const snapshot = history[`pop${direction}`](before)
    if (!snapshot) return
    const { explorerPanelLayout, aiModelRecents } = before
    const target = normalizeAppSettings({ ...snapshot, explorerPanelLayout, aiModelRecents }, projectIds())
    behind.value ??= before
    commit(cloneSettings(target))
    state.settingsDraft = cloneSettings(target)
    if (!hasBackend()) return
    const takeBack = () => {
      // The save has failed. Reverts its changes, but keeps edits that were made during the save, here or on another device.
      const earlier = merge(before, draft, stored.value)
      state.settingsDraft = merge(target, cloneSettings(state.settingsDraft), earlier)
      commit(stored.value)
      behind.value = null
      history[`unpop${direction}`](snapshot)
    }
    await queue.enqueue(
      createSave(null, () => merge(before, target, stored.value), takeBack),
      target,
      false,
    )
  }

  const settingsSaveStatus = computed<SettingsSaveStatus>(() => {
    if (blocked.value) return 'blocked'
    if (queue.stalled.value) return 'stalled'
    if (queue.pending.value) return 'saving'
    if (failure.value) return 'error'
    return dirty.value ? 'pending' : 'saved'
  })
  function dropInvalidSettings(): string[] {
    const { settings, settingsDraft: draft } = state
    const others = clashingShortcuts.value
    const dropped = Object.keys(others).filter(
      id => draft.keyboardShortcuts[id] !== settings.keyboardShortcuts[id],
    )
    const nameOf = (id: string) =>
      `“${getShortcutCommandLabel(shortcutCommands.find(command => command.id === id)!)}”`
    const reasons = [
      ...issues.value.map(({ message }) => message),
      ...dropped.map(
        id => `${nameOf(id)} has its former shortcut again: ${nameOf(others[id]![0]!)} had the same.`,
      ),
    ]
    Object.assign(draft, structuredClone(toRaw(formerValues.value)))
    return reasons
  }
  return {
    applyCommittedSettings,
    flushSettingsAutosave,
    dropInvalidSettings,
    syncSettingsDraftFromSaved() {
      if (!dirty.value && !queue.pending.value) state.settingsDraft = cloneSettings(state.settings)
    },
    async persistExplorerPanelLayout(layout) {
      const withLayout = (settings: AppSettings) =>
        cloneSettings({ ...settings, explorerPanelLayout: layout })
      const next = withLayout(toRaw(state.settings))
      putInForceUnsaved(next)
      if (hasBackend())
        await queue.enqueue(
          createSave('user', () => withLayout(stored.value)),
          next,
          false,
        )
    },
    undoSettings: () => step('Undo'),
    redoSettings: () => step('Redo'),
    canUndoSettings: computed(() => history.undoDepth.value > 0),
    settingsUndoDepth: history.undoDepth,
    canRedoSettings: history.canRedo,
    settingsAfterUndo: history.nextUndo,
    settingsAfterRedo: history.nextRedo,
    settingsLog: computed(() => history.log.value),
    settingsSaveStatus,
    resetSettingsSession() {
      clearTimeout(autosave)
      retry.succeeded()
      history.reset()
      queue.reset()
      failure.value = ''
      behind.value = null
      savingFor = undefined
    },
  }
}
