/*
 * Keeps the interface zoom between 0.5 and 2 in steps of 0.1 and hands it to the desktop window if
 * that supports zooming.
 */
import { getDesktopWindowBridge } from './window-controls.ts'
import { finiteNumberOrUndefined } from '@shared/value-coercers.ts'

export function normalizeInterfaceZoom(value: unknown): number {
  const factor = finiteNumberOrUndefined(value) ?? 1
  // `toFixed` removes the error of binary fractions, so that 1.05 is rounded up to 1.1.
  return Math.min(2, Math.max(0.5, Math.round(Number((factor * 10).toFixed(6))) / 10))
}
export function stepInterfaceZoom(factor: number, steps: number): number {
  // Normalizing also cleans the sum: 1.1 + 0.1 gives 1.2000000000000002, which becomes 1.2. A step
  // up from 2 stays at 2.
  return normalizeInterfaceZoom(factor + steps * 0.1)
}
export function supportsInterfaceZoom(): boolean {
  return getDesktopWindowBridge()?.supportsZoom === true
}
export async function applyInterfaceZoom(factor: number): Promise<void> {
  // This check also guarantees that the bridge exists for the `!` below.
  if (!supportsInterfaceZoom()) return
  await getDesktopWindowBridge()!
    .setZoomFactor(factor)
    .catch(error => console.error('Failed to apply the interface zoom.', error))
}
