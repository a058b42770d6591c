// Replaces the UI library's plugin that defines colour variables (vite.config.ts resolves the module to this file). The original
// includes a copy of all colours, which the style sheet has already, and a library for the document head.
import { useAppConfig } from '@nuxt/ui/runtime/vue/composables/useAppConfig.js'
import { watch } from 'vue'
import { PALETTE_STEPS } from '@/model/app/colors/theme-palettes.ts'

/** Tailwind has a colour called "neutral". Here, that is the name of a role, so Tailwind's colour gets another name. */
const scaleOf = (name: string) => (name === 'neutral' ? 'old-neutral' : name)

function kitColorsCss(colors: Record<string, string>): string {
  const steps = Object.entries(colors).flatMap(([role, name]) =>
    PALETTE_STEPS.map(step => `--ui-color-${role}-${step}: var(--color-${scaleOf(name)}-${step});`),
  )
  const roles = Object.keys(colors).filter(role => role !== 'neutral')
  const at = (step: number) => roles.map(role => `--ui-${role}: var(--ui-color-${role}-${step});`).join(' ')
  return `@layer theme {
:root, :host { ${steps.join(' ')} }
:root, :host, .light { ${at(500)} }
.dark { ${at(400)} }
}`
}

export default {
  install(): void {
    const style = document.head.appendChild(document.createElement('style'))
    const colors = useAppConfig().ui.colors as Record<string, string>
    watch(colors, now => (style.textContent = kitColorsCss(now)), { immediate: true })
  },
}
