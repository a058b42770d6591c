/** Dialogs that only a component can open; the one that shows the palette hands them over. */
export interface PaletteDialogs {
  exportSettings: () => unknown
  importSettings: () => unknown
}
let dialogs: PaletteDialogs | null = null

export function offerPaletteDialogs(offered: PaletteDialogs): void {
  dialogs = offered
}
export function getPaletteDialogs(): PaletteDialogs | null {
  return dialogs
}
