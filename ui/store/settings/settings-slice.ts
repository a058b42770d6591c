import { toErrorMessage } from '@shared/errors.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed, type ComputedRef, ref, toRaw, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { changedSettingsKeys, settingsForSubmit, settingValuesEqual } from '@/settings/schema-engine.ts'
import {
  createSettingsHistory,
  type SettingsChange,
  type SettingsChangeSource,
} from '@/settings/settings-history.ts'
import { settingsSchema } from '@/settings/settings-schema.ts'
import { cloneSettings, normalizeAppSettings, settingsEqual } from '@/settings/settings-snapshots.ts'
import { validateSettings } from '@/settings/validate-settings.ts'
import { recordError } from '../app/app-log.ts'

export type SettingsSaveStatus = 'blocked' | 'stalled' | 'saving' | 'error' | 'pending' | 'saved'
const AUTOSAVE_MS = 500
const STALLED_MS = 30_000

export interface SettingsSlice {
  /** Takes a record that the backend has stored. What the person is editing stays as it is. */
  applyCommittedSettings: (
    record: unknown,
    options?: { recordHistory?: boolean; source?: SettingsChangeSource },
  ) => void
  /** Saves the draft now. Never rejects: the status says how it went. */
  flushSettingsAutosave: (options?: { source?: SettingsChangeSource }) => Promise<void>
  /** Throws away edits that can't be saved. */
  syncSettingsDraftFromSaved: () => void
  undoSettings: () => Promise<void>
  redoSettings: () => Promise<void>
  canUndoSettings: ComputedRef<boolean>
  canRedoSettings: ComputedRef<boolean>
  settingsLog: ComputedRef<readonly SettingsChange[]>
  settingsSaveStatus: ComputedRef<SettingsSaveStatus>
}

export function createSettingsSlice(state: AppState): SettingsSlice {
  const history = createSettingsHistory()
  const saves = ref(0)
  const stalled = ref(0)
  const failure = ref('')
  let chain: Promise<void> = Promise.resolve()
  let newest: { record: AppSettings; done: Promise<void> } | null = null

  const projectIds = () => state.data.projects.map(({ id }) => id)
  const blocked = computed(() => validateSettings(state.settingsDraft).length > 0)
  const submitted = computed(() =>
    settingsForSubmit(settingsSchema, normalizeAppSettings(state.settingsDraft, projectIds())),
  )

  function commit(next: AppSettings): void {
    state.settings = next
    state.explorer.panelOrder = [...next.explorerPanelLayout.order]
  }
  const applyCommittedSettings: SettingsSlice['applyCommittedSettings'] = (record, options = {}) => {
    const next = normalizeAppSettings(record, projectIds())
    const before = toRaw(state.settings)
    const changed = changedSettingsKeys(settingsSchema, before, next)
    if (!changed.length) return
    if (options.recordHistory !== false) history.recordTransition(before, next, options.source ?? 'user')
    const copy = cloneSettings(next)
    const untouched = changed.filter(key => settingValuesEqual(state.settingsDraft[key], before[key]))
    Object.assign(state.settingsDraft, Object.fromEntries(untouched.map(key => [key, copy[key]])))
    commit(next)
  }

  /** One save after the other, in the order in which they were asked for. */
  function save(record: AppSettings, apply: (stored: unknown) => void): Promise<void> {
    saves.value++
    const done = chain
      .then(async () => {
        failure.value = ''
        apply(await invokeBackend('save_settings', { settings: record }))
      })
      .finally(() => {
        saves.value--
        if (newest?.done === done) newest = null
      })
    chain = done.catch(() => {})
    newest = { record, done }
    return done
  }
  function fail(error: unknown): void {
    failure.value = toErrorMessage(error)
    recordError(state, 'settings', error)
  }
  /** A backend that hangs must not hold up whoever waits, such as a dialog that closes. */
  async function notForEver(done: Promise<void>): Promise<void> {
    let late = false
    const timer = new Promise<void>(resolve => setTimeout(resolve, STALLED_MS)).then(() => {
      late = true
      stalled.value++
    })
    const settled = done
      .catch(() => {})
      .then(() => {
        if (late) stalled.value--
      })
    await Promise.race([settled, timer])
  }

  async function flushSettingsAutosave({ source = 'user' as SettingsChangeSource } = {}): Promise<void> {
    clearTimeout(autosave)
    if (!state.ready || blocked.value) return
    const record = submitted.value
    if (!newest && settingsEqual(record, state.settings)) {
      failure.value = ''
      return
    }
    if (!hasBackend()) return applyCommittedSettings(record, { source })
    if (newest && settingsEqual(newest.record, record)) return notForEver(newest.done)
    const done = save(cloneSettings(record), stored => applyCommittedSettings(stored, { source }))
    done.catch(fail)
    await notForEver(done)
  }
  let autosave: ReturnType<typeof setTimeout> | undefined
  watch(
    () => state.settingsDraft,
    () => {
      clearTimeout(autosave)
      autosave = setTimeout(() => void flushSettingsAutosave(), AUTOSAVE_MS)
    },
    { deep: true },
  )
  if (typeof window !== 'undefined') window.addEventListener('pagehide', () => void flushSettingsAutosave())

  async function step(direction: 'undo' | 'redo'): Promise<void> {
    const before = cloneSettings(state.settings)
    const draft = cloneSettings(state.settingsDraft)
    const snapshot = history.step(direction, before)
    if (!snapshot) return
    const { explorerPanelLayout, aiModelRecents } = before
    const target = normalizeAppSettings({ ...snapshot, explorerPanelLayout, aiModelRecents }, projectIds())
    commit(cloneSettings(target))
    state.settingsDraft = cloneSettings(target)
    if (!hasBackend()) return
    try {
      await save(target, stored => applyCommittedSettings(stored, { recordHistory: false }))
    } catch (error) {
      // Everything goes back, but for what was edited while the save ran.
      const edited = changedSettingsKeys(settingsSchema, target, state.settingsDraft)
      const edits = Object.fromEntries(edited.map(key => [key, state.settingsDraft[key]]))
      commit(before)
      state.settingsDraft = { ...draft, ...edits }
      history.unstep(direction, snapshot)
      fail(error)
    }
  }

  const settingsSaveStatus = computed<SettingsSaveStatus>(() => {
    if (blocked.value) return 'blocked'
    if (stalled.value > 0) return 'stalled'
    if (saves.value > 0) return 'saving'
    if (failure.value) return 'error'
    return settingsEqual(submitted.value, state.settings) ? 'saved' : 'pending'
  })
  return {
    applyCommittedSettings,
    flushSettingsAutosave,
    syncSettingsDraftFromSaved() {
      if (settingsSaveStatus.value === 'saved' || settingsSaveStatus.value === 'blocked')
        state.settingsDraft = cloneSettings(state.settings)
    },
    undoSettings: () => step('undo'),
    redoSettings: () => step('redo'),
    canUndoSettings: computed(() => history.undo.value.length > 0),
    canRedoSettings: computed(() => history.redo.value.length > 0),
    settingsLog: computed(() => history.log.value),
    settingsSaveStatus,
  }
}
