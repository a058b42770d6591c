import { getActivePlatformAdapter, useToastQueue } from '@/platform/backend-bridge.ts'
import { buildSystemPaletteItem, type CommandPaletteItem, type PaletteSource } from '../palette-item.ts'

const KEYWORDS = 'help onboarding tutorial basics welcome tour getting started setup hints'

export function buildHelpItems({ store }: PaletteSource): CommandPaletteItem[] {
  const { about } = getActivePlatformAdapter()
  const hints = buildSystemPaletteItem({
    id: 'reset-hints',
    label: 'Reset hints',
    description: 'Show one-time tips again',
    icon: 'lightbulb',
    keywords: KEYWORDS,
    onSelect() {
      store.resetHints()
      useToastQueue().add({ title: 'Hints reset' })
    },
  })
  if (!about) return [hints]
  return [
    hints,
    buildSystemPaletteItem({
      id: 'about-orvo',
      label: 'About Orvo',
      description: 'Version and diagnostics',
      icon: 'info',
      keywords: KEYWORDS,
      onSelect: about.open,
    }),
  ]
}
