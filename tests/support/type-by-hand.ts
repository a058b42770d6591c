import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'

const MS_PER_KEY = 110

/** Presses keys at the speed of a person: at an even pace, even if the page is still busy with the last one. */
export async function typeByHand(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) {
    const next = performance.now() + MS_PER_KEY
    await page.keyboard.press(key)
    await sleep(Math.max(0, next - performance.now()))
  }
}
