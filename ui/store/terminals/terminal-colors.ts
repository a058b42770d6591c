/*
 * Derives one terminal theme from the color scheme, primary color and neutral tone, shares it
 * between callers, and sends three of its colors to the backend when they change, unless this is a
 * remote control client.
 */
import { computed, type ComputedRef, watch } from 'vue'
import { terminalThemeFor, type TerminalTheme } from '@/model/terminals/terminal-theme.ts'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { state } from '../app/state.ts'
import { useColorScheme } from '../settings/useColorScheme.ts'

let theme: ComputedRef<TerminalTheme> | undefined

export function useTerminalTheme(): ComputedRef<TerminalTheme> {
  const { resolved } = useColorScheme()
  return (theme ??= computed(() =>
    terminalThemeFor(resolved.value, state.resolvedPrimaryColorHex, state.settings.neutralTone),
  ))
}

export function pushTerminalColors(): void {
  if (isRemoteControlClient()) return
  const colors = useTerminalTheme()
  // Cuts off the alpha digits: '#AABBCC80' becomes '#aabbcc'.
  const opaque = (color: string) => color.slice(0, 7).toLowerCase()
  watch(
    () => {
      const { foreground, background, cursor } = colors.value
      const now = { foreground: opaque(foreground), background: opaque(background), cursor: opaque(cursor) }
      // Strings are compared by value, so equal colors aren't sent twice. The generation is
      // included so that a recovered backend gets them again.
      return state.ready ? JSON.stringify([now, state.backendRecoveredGeneration]) : null
    },
    text => {
      if (!text) return
      invokeBackend('set_terminal_colors', JSON.parse(text)[0]).catch(error =>
        console.debug('Terminal colors push failed', error),
      )
    },
    { immediate: true },
  )
}
