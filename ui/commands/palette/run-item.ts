import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandPaletteItem } from './palette-item.ts'
import { attempt } from '@/store/app/attempt.ts'

/** Does what an item is for; a failure is told by the page. Says whether it went well. */
export async function runPaletteAction({ state }: Velmora, item: CommandPaletteItem): Promise<boolean> {
  return attempt(state, () => item.onSelect?.())
}
