import { toErrorMessage } from '@shared/errors.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandPaletteItem } from './palette-item.ts'

/** Does what an item is for; a failure is told by the page. */
export async function runPaletteAction({ state }: Velmora, item: CommandPaletteItem): Promise<void> {
  try {
    await item.onSelect?.()
  } catch (error) {
    state.error = toErrorMessage(error)
  }
}
