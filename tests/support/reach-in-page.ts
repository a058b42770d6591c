import type { Locator } from 'playwright-core'
import { expect } from 'vitest'

/**
 * Points at a place in an embedded page, and returns its position in the window. Until the window has drawn the page there, the
 * browser sends pointer events elsewhere, and a click would be lost.
 */
export async function reachInPage(
  view: Locator,
  evaluate: (expression: string) => Promise<unknown>,
  [x, y]: [number, number],
): Promise<[number, number]> {
  let at: [number, number] = [0, 0]
  const isReached = async () => {
    const box = (await view.boundingBox())!
    at = [box.x + x, box.y + y]
    await view.page().mouse.move(...at)
    return evaluate(
      `[...document.querySelectorAll(':hover')].at(-1) === document.elementFromPoint(${x}, ${y})`,
    )
  }
  await expect.poll(isReached).toBe(true)
  return at
}
