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
  const { mouse } = view.page()
  let at: [number, number] = [0, 0]
  const isReached = async () => {
    const box = (await view.boundingBox())!
    at = [box.x + x, box.y + y]
    // The page keeps `:hover` after the pointer has left it, so only a new event tells that the pointer has arrived.
    await evaluate(
      `document.isPointedAt = false, addEventListener('mousemove', () => (document.isPointedAt = true), { capture: true, once: true })`,
    )
    await mouse.move(at[0] - 1, at[1])
    await mouse.move(...at)
    // A frame inside of the page gets the events itself.
    return evaluate(
      `document.elementFromPoint(${x}, ${y}).matches('iframe') ? !!document.querySelector('iframe:hover') : document.isPointedAt`,
    )
  }
  await expect.poll(isReached).toBe(true)
  return at
}
