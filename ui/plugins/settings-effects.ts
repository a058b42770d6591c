import { useAppConfig } from '@nuxt/ui/runtime/vue/composables/useAppConfig.js'
import { watch } from 'vue'
import { lightColorStepsCss } from '@/model/app/colors/light-colors.ts'
import { state } from '@/store/app/state.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import { pushTerminalColors } from '@/store/terminals/terminal-colors.ts'
import { installSettingsEffects, type KitColors } from '@/store/settings/settings-effects.ts'

/** Sets the page's theme colour. The browser uses it for the narrow border by which the window is resized. */
async function colorWindowEdge(): Promise<void> {
  if (!state.ready) return
  // Waits until the first frame is rendered, which this would slow down.
  await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
  const probe = document.createElement('canvas').getContext('2d')
  if (!probe) return
  probe.fillStyle = getComputedStyle(document.documentElement).getPropertyValue('--app-frame')
  probe.fillRect(0, 0, 1, 1)
  const [r, g, b] = probe.getImageData(0, 0, 1, 1).data
  for (const meta of document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"]'))
    meta.content = `rgb(${r}, ${g}, ${b})`
}

/** Passes the colours that the person has chosen to the UI library. */
export function installColors(): void {
  const colors = useAppConfig().ui.colors as KitColors & Record<string, string>
  const style = document.head.appendChild(document.createElement('style'))
  style.id = 'velmora-light-color-steps'
  watch(colors, now => (style.textContent = lightColorStepsCss(now)), { immediate: true })
  installSettingsEffects(state, colors)
  requestIdleCallback(pushTerminalColors, { timeout: 1000 })
  const { isDark } = useColorScheme()
  watch([isDark, () => state.settings.neutralTone, () => state.ready], colorWindowEdge, {
    immediate: true,
  })
}
