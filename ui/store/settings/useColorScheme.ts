import type { ColorScheme } from '@shared/settings/app-settings.ts'
import { useColorMode, usePreferredDark } from '@vueuse/core'
import { computed, type ComputedRef, effectScope, watch, type WritableComputedRef } from 'vue'
import { getDesktopWindowBridge } from '@/settings/window-controls.ts'
import { state } from '../app/state.ts'

export interface ColorSchemeState {
  /** What the operating system asks for. */
  system: ComputedRef<'dark' | 'light'>
  preference: WritableComputedRef<ColorScheme>
  resolved: ComputedRef<'dark' | 'light'>
  isDark: ComputedRef<boolean>
}

function create(): ColorSchemeState {
  const systemIsDark = usePreferredDark()
  const mode = useColorMode({ storageKey: 'velmora:color-scheme' })
  const preference = computed({
    get: () => state.settingsDraft.colorScheme,
    set: scheme => (state.settingsDraft.colorScheme = scheme),
  })
  const system = computed(() => (systemIsDark.value ? ('dark' as const) : ('light' as const)))
  const resolved = computed(() => (preference.value === 'system' ? system.value : preference.value))
  // Until the settings are there the page keeps the paint of last time.
  watch([resolved, () => state.ready], ([scheme, ready]) => ready && (mode.value = scheme), {
    immediate: true,
  })
  watch(
    [preference, () => state.ready],
    ([scheme, ready]) => {
      if (ready)
        getDesktopWindowBridge()
          ?.setNativeColorScheme(scheme)
          .catch(error => console.error('[color-scheme] native host theme unavailable:', error))
    },
    { immediate: true },
  )
  return { system, preference, resolved, isDark: computed(() => resolved.value === 'dark') }
}

let shared: ColorSchemeState | undefined

/** The one scheme in which the page is painted. */
export function useColorScheme(): ColorSchemeState {
  return (shared ??= effectScope(true).run(create)!)
}
