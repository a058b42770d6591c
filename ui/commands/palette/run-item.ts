import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandPaletteItem } from './palette-item.ts'
import { attempt } from '@/store/app/attempt.ts'

/** Runs the action of an item. If that fails, shows the error. Resolves to whether it succeeded. */
export async function runPaletteAction({ state }: Velmora, item: CommandPaletteItem): Promise<boolean> {
  return attempt(state, () => item.onSelect?.())
}
