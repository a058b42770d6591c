import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { buildSystemPaletteItem, type CommandPaletteItem } from '../palette-item.ts'

const KEYWORDS = 'help onboarding tutorial basics welcome tour getting started setup hints'

export function buildHelpItems(): CommandPaletteItem[] {
  const { about } = getActivePlatformAdapter()
  if (!about) return []
  return [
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
