import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandPaletteItem } from './palette-item.ts'
import { attempt } from '@/store/app/attempt.ts'

/** Runs an item's action and shows its failure; resolves to whether it succeeded. */
export async function runPaletteAction({ state }: Velmora, item: CommandPaletteItem): Promise<boolean> {
  return attempt(state, () => item.onSelect?.())
}
