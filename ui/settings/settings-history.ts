import type { AppSettings } from '@shared/settings/app-settings.ts'
import { computed, type ComputedRef, type ShallowRef, shallowRef } from 'vue'
import type { SettingsKey } from './schema-engine.ts'
import {
  changedSettingsForHistory,
  cloneSettings,
  pickSettings,
  SETTINGS_HISTORY_CAPACITY,
  settingsEqual,
} from './settings-snapshots.ts'

export type SettingsChangeSource = 'user' | 'undo' | 'import' | 'appAi'
export interface SettingsChange {
  id: number
  at: number
  source: SettingsChangeSource
  keys: SettingsKey[]
  before: Partial<AppSettings>
  after: Partial<AppSettings>
}

export interface SettingsHistory {
  /** All changes of the settings, the newest first. */
  log: Readonly<ShallowRef<readonly SettingsChange[]>>
  undoDepth: ComputedRef<number>
  canRedo: ComputedRef<boolean>
  /** Settings after the next undo, and after the next redo. */
  nextUndo: ComputedRef<AppSettings | null>
  nextRedo: ComputedRef<AppSettings | null>
  recordTransition: (before: AppSettings, after: AppSettings, source: SettingsChangeSource) => void
  /** Call when a setting was changed elsewhere, for example on another device. Undo then doesn't revert that change. */
  keep: (change: Partial<AppSettings>) => void
  /** Returns the settings before the last change, and stores `current` for redo. Null if there is nothing to undo. */
  popUndo: (current: AppSettings) => AppSettings | null
  popRedo: (current: AppSettings) => AppSettings | null
  /** `unpopUndo` and `unpopRedo` put a step back if the result of an undo or redo couldn't be saved. */
  unpopUndo: (snapshot: AppSettings) => void
  unpopRedo: (snapshot: AppSettings) => void
  reset: () => void
}
type Stack = ShallowRef<readonly AppSettings[]>

/** Records the changes of the settings, and the steps for undo and redo. Each list has at most `SETTINGS_HISTORY_CAPACITY` entries. */
export function createSettingsHistory(): SettingsHistory {
  const log = shallowRef<readonly SettingsChange[]>([])
  const undo: Stack = shallowRef([])
  const redo: Stack = shallowRef([])
  let lastId = 0

  const pop = (from: Stack, to: Stack) => (current: AppSettings) => {
    const snapshot = from.value.at(-1)
    if (!snapshot) return null
    from.value = from.value.slice(0, -1)
    to.value = [...to.value, cloneSettings(current)]
    return snapshot
  }
  const unpop = (from: Stack, to: Stack) => (snapshot: AppSettings) => {
    to.value = to.value.slice(0, -1)
    from.value = [...from.value, snapshot]
  }
  return {
    log,
    undoDepth: computed(() => undo.value.length),
    canRedo: computed(() => redo.value.length > 0),
    nextUndo: computed(() => undo.value.at(-1) ?? null),
    nextRedo: computed(() => redo.value.at(-1) ?? null),
    recordTransition(before, after, source) {
      const keys = changedSettingsForHistory(before, after)
      if (!keys.length) return
      const change = {
        id: ++lastId,
        at: Date.now(),
        source,
        keys,
        before: pickSettings(before, keys),
        after: pickSettings(after, keys),
      }
      log.value = [change, ...log.value].slice(0, SETTINGS_HISTORY_CAPACITY)
      const newest = undo.value.at(-1)
      if (newest && settingsEqual(newest, before)) return
      undo.value = [...undo.value, cloneSettings(before)].slice(-SETTINGS_HISTORY_CAPACITY)
      redo.value = []
    },
    keep(change) {
      for (const stack of [undo, redo]) stack.value = stack.value.map(record => ({ ...record, ...change }))
    },
    popUndo: pop(undo, redo),
    popRedo: pop(redo, undo),
    unpopUndo: unpop(undo, redo),
    unpopRedo: unpop(redo, undo),
    reset() {
      log.value = undo.value = redo.value = []
    },
  }
}
