/*
 * Registers a runner for palette commands that loads their code when called and passes on the
 * command's id and focus.
 */
import { setPaletteCommandRunner } from '@/store/automations/page-actions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function installPaletteCommands(): void {
  setPaletteCommandRunner(async (commandId, focus) => {
    const { runPaletteCommand } = await import('@/commands/palette/palette-groups.ts')
    await runPaletteCommand(useVelmora(), commandId, focus)
  })
}
