import { useAppConfig } from '@nuxt/ui/runtime/vue/composables/useAppConfig.js'
import { watch } from 'vue'
import { lightColorStepsCss } from '@/model/app/light-colors.ts'
import { state } from '@/store/app/state.ts'
import { installSettingsEffects, type KitColors } from '@/store/settings/settings-effects.ts'

/** Paints the interface kit in the person's colours. */
export function installColors(): void {
  const colors = useAppConfig().ui.colors as KitColors & Record<string, string>
  const style = document.head.appendChild(document.createElement('style'))
  watch(colors, now => (style.textContent = lightColorStepsCss(now)), { immediate: true })
  installSettingsEffects(state, colors)
}
