import { computed, type ComputedRef } from 'vue'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { useShortcutKbds } from '../shortcuts/shortcut-labels.ts'
import type { PaletteGroup } from './palette-item.ts'
import { buildProjectGroups } from './providers/projects.ts'
import { buildSettingsGroups } from './providers/settings.ts'
import { buildSpaceGroups } from './providers/spaces.ts'
import { buildSystemGroups } from './providers/system.ts'
import { buildWorkspaceGroups } from './providers/workspaces.ts'

export interface PaletteSource {
  store: Velmora
  kbds: (commandId: string) => string[]
}
/** A feature adds its provider. Without a query the groups stand in this order. */
const PROVIDERS: readonly ((source: PaletteSource) => PaletteGroup[])[] = [
  buildSpaceGroups,
  buildWorkspaceGroups,
  buildProjectGroups,
  buildSystemGroups,
  buildSettingsGroups,
]

/** Everything that the palette offers now. It reads much of the state, so only an open palette asks. */
export function usePaletteGroups(): ComputedRef<PaletteGroup[]> {
  const source = { store: useVelmora(), kbds: useShortcutKbds() }
  return computed(() => PROVIDERS.flatMap(build => build(source)).filter(({ items }) => items.length))
}
