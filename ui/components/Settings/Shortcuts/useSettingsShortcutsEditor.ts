/*
 * Edits keyboard shortcuts in the settings draft and listens for the key press that sets or finds
 * one. Effective bindings, defaults and conflicts are computed from the draft, so they follow each
 * change. `capture` is the shared switch: the toggles arm it, the key handler disarms it once a
 * press gives a result, and closing the settings clears it. The result goes to `setShortcutValue`
 * or to `foundBinding`.
 */
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'
import { captureShortcutKeyEvent } from '@/commands/shortcuts/key-events.ts'
import { takeKeys } from '@/commands/shortcuts/window-keys.ts'
import {
  listShortcutActionGroups,
  shortcutBindingsDiffer,
  type ShortcutActionGroup,
  type ShortcutListingStatus,
} from '@/settings/shortcuts/listing.ts'
import {
  getDefaultShortcutBindings,
  resolveEffectiveShortcutBindings,
} from '@/settings/shortcuts/shortcut-commands.ts'
import { findSettingsShortcutConflicts } from '@/settings/shortcuts/shortcut-conflicts.ts'
import { getShortcutEnvironment } from '@/settings/shortcuts/shortcut-environment.ts'
import { state } from '@/store/app/state.ts'

/** Purpose of the next pressed shortcut: a command that should get it, or the search for the commands that have it. */
export type ShortcutCaptureTarget = { kind: 'command'; id: string } | { kind: 'find' }

export interface ShortcutsEditor {
  shortcutGroups: ComputedRef<ShortcutActionGroup[]>
  shortcutStatus: ComputedRef<ShortcutListingStatus>
  capture: Ref<ShortcutCaptureTarget | null>
  /**
   * Keeps the last binding found until another one or the caller replaces it.
   */
  foundBinding: Ref<string | null>
  toggleRecording: (id: string) => void
  toggleFindByKeys: () => void
  /** Changes the shortcut of a command. Null removes it. */
  setShortcutValue: (id: string, binding: string | null) => void
}

export function useSettingsShortcutsEditor(): ShortcutsEditor {
  const capture = ref<ShortcutCaptureTarget | null>(null)
  const foundBinding = ref<string | null>(null)
  const environment = computed(() => getShortcutEnvironment(state.settingsDraft))
  const defaultShortcutBindings = computed(() => getDefaultShortcutBindings(environment.value.profile))
  const effectiveShortcutBindings = computed(() =>
    resolveEffectiveShortcutBindings(state.settingsDraft.keyboardShortcuts, environment.value.profile),
  )
  const shortcutConflicts = computed(() =>
    findSettingsShortcutConflicts(state.settingsDraft.keyboardShortcuts, environment.value),
  )
  const shortcutStatus = computed<ShortcutListingStatus>(() => ({
    bindings: effectiveShortcutBindings.value,
    defaults: defaultShortcutBindings.value,
    conflicts: shortcutConflicts.value,
  }))

  function setShortcutValue(id: string, binding: string | null): void {
    // Takes out the old entry first, so that a binding equal to the default leaves no override
    // behind. Null is stored as an entry, since leaving the entry out would bring the default
    // back.
    const { [id]: _own, ...others } = state.settingsDraft.keyboardShortcuts
    const isDefault = binding !== null && !shortcutBindingsDiffer(binding, defaultShortcutBindings.value[id])
    state.settingsDraft.keyboardShortcuts = isDefault ? others : { ...others, [id]: binding }
  }

  // Without this, a recording left open would take the next key press after the settings are
  // closed.
  watch(
    () => state.settingsOpen,
    isOpen => isOpen || (capture.value = null),
  )
  takeKeys(event => {
    const target = capture.value
    if (!target) return false
    event.preventDefault()
    const pressed = captureShortcutKeyEvent(event, target.kind === 'command' ? target.id : undefined)
    // Still waiting for a result: the event is taken, but `capture` stays armed for the next key.
    if (!pressed) return true
    // Disarms for each outcome, cancel included, so that one recording sets or finds at most one
    // binding.
    capture.value = null
    if (pressed.type === 'cancel') return true
    if (target.kind === 'find') foundBinding.value = pressed.binding
    else setShortcutValue(target.id, pressed.binding)
    return true
  })
  return {
    shortcutGroups: computed(() => listShortcutActionGroups(environment.value.gating)),
    shortcutStatus,
    capture,
    foundBinding,
    toggleRecording(id) {
      // A second call for the same command stops recording; a call for another command moves the
      // recording there.
      const isRecording = capture.value?.kind === 'command' && capture.value.id === id
      capture.value = isRecording ? null : { kind: 'command', id }
    },
    toggleFindByKeys: () => (capture.value = capture.value?.kind === 'find' ? null : { kind: 'find' }),
    setShortcutValue,
  }
}
