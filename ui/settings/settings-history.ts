import type { AppSettings } from '@shared/settings/app-settings.ts'
import { type Ref, shallowRef } from 'vue'
import type { SettingsKey } from './schema-engine.ts'
import {
  changedSettingsForHistory,
  cloneSettings,
  pickSettings,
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
  readonly log: Readonly<Ref<readonly SettingsChange[]>>
  readonly undo: Readonly<Ref<readonly AppSettings[]>>
  readonly redo: Readonly<Ref<readonly AppSettings[]>>
  recordTransition: (before: AppSettings, after: AppSettings, source: SettingsChangeSource) => void
  /** Takes the newest snapshot of one stack and leaves `current` on the other; null when there is none. */
  step: (direction: 'undo' | 'redo', current: AppSettings) => AppSettings | null
  /** Takes back a step that could not be saved. */
  unstep: (direction: 'undo' | 'redo', snapshot: AppSettings) => void
}

/** What was changed, and the way back; the newest hundred of each. */
export function createSettingsHistory(capacity = 100): SettingsHistory {
  const log = shallowRef<readonly SettingsChange[]>([])
  const stacks = {
    undo: shallowRef<readonly AppSettings[]>([]),
    redo: shallowRef<readonly AppSettings[]>([]),
  }
  const other = { undo: 'redo', redo: 'undo' } as const
  let lastId = 0
  return {
    log,
    ...stacks,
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
      log.value = [change, ...log.value].slice(0, capacity)
      const newest = stacks.undo.value.at(-1)
      if (newest && settingsEqual(newest, before)) return
      stacks.undo.value = [...stacks.undo.value, cloneSettings(before)].slice(-capacity)
      stacks.redo.value = []
    },
    step(direction, current) {
      const snapshot = stacks[direction].value.at(-1)
      if (!snapshot) return null
      stacks[direction].value = stacks[direction].value.slice(0, -1)
      stacks[other[direction]].value = [...stacks[other[direction]].value, cloneSettings(current)]
      return snapshot
    },
    unstep(direction, snapshot) {
      stacks[other[direction]].value = stacks[other[direction]].value.slice(0, -1)
      stacks[direction].value = [...stacks[direction].value, snapshot]
    },
  }
}
