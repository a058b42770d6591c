import type { ColorScheme } from '@shared/settings/app-settings.ts'
import { useColorMode, useLocalStorage } from '@vueuse/core'
import { computed, type ComputedRef, effectScope, watch, type WritableComputedRef } from 'vue'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { normalizeColorScheme, resolveColorScheme } from '@/settings/setting-options.ts'
import { state } from '../app/state.ts'
import { noteUndoOffer } from '../app/undo-toasts.ts'
import { type PaintedScheme, useSystemColorScheme } from './useSystemColorScheme.ts'

export interface ColorSchemeState {
  system: ComputedRef<PaintedScheme | null>
  preference: WritableComputedRef<ColorScheme>
  /** The scheme that the window shows now. */
  resolved: ComputedRef<PaintedScheme>
  isDark: ComputedRef<boolean>
}

function create(): ColorSchemeState {
  const remote = isRemoteControlClient()
  const mode = useColorMode({
    storageKey: 'velmora:color-scheme',
    onChanged(scheme, repaint) {
      const { classList } = document.documentElement
      if (classList.contains(scheme)) return
      // `repaint` changes all elements at once, without transitions. It isn't needed when the page gets its first scheme.
      if (classList.contains('light') || classList.contains('dark')) repaint(scheme)
      else classList.add(scheme)
    },
  })
  // A paired device has a color scheme of its own, which its browser stores.
  const own = remote ? useLocalStorage('velmora-color-scheme', 'system') : null
  const read = () => (own ? normalizeColorScheme(own.value) : state.settingsDraft.colorScheme)
  function write(scheme: ColorScheme): void {
    if (own) own.value = scheme
    else state.settingsDraft.colorScheme = scheme
  }
  const preference = computed<ColorScheme>({
    get: read,
    set(scheme) {
      const before = read()
      write(scheme)
      // Undo reverts the color scheme even if it was changed by shortcut or search, outside of the settings dialog.
      noteUndoOffer(state, {
        isOpen: () => read() === scheme,
        takeBack: () => Promise.resolve(write(before)),
      })
    },
  })
  const ready = computed(() => remote || state.ready)
  const system = useSystemColorScheme({
    active: computed(() => ready.value && preference.value === 'system'),
    useBackend: !remote,
  })
  const resolved = computed(() =>
    resolveColorScheme(preference.value, system.value, mode.value === 'light' ? 'light' : 'dark'),
  )
  // Until the settings are loaded, the page keeps the scheme of the last session.
  watch([resolved, ready], ([scheme, isReady]) => isReady && (mode.value = scheme), { immediate: true })
  return { system, preference, resolved, isDark: computed(() => resolved.value === 'dark') }
}

let shared: ColorSchemeState | undefined

export function useColorScheme(): ColorSchemeState {
  return (shared ??= effectScope(true).run(create)!)
}
