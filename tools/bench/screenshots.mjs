/*
 * Times how long the running application takes to show a picture of the screen in its dialog. One
 * session opens that dialog six times through the palette, and the clock runs inside the page, so
 * the debugger connection adds nothing. The first time is reported apart from the median of the
 * other five.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, openApp } from './start.mjs'

export const title = 'Screenshots'

export async function measure() {
  if (!process.env.DISPLAY) return [['a picture of the screen', 'needs an X display']]
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const app = await openApp(folder, 2000)
  const { page } = app
  const times = []
  for (let index = 0; index < 6; index++) {
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: 'Search' }).fill('Capture annotated screenshot')
    await page
      .getByRole('option', { name: /Capture annotated screenshot/ })
      .first()
      .click()
    await page.getByRole('button', { name: 'Screen', exact: true }).waitFor()
    times.push(
      await page.evaluate(async () => {
        const started = performance.now()
        const buttons = [...document.querySelectorAll('[role="dialog"] button')]
        buttons.find(({ textContent }) => textContent.trim() === 'Screen').click()
        // Without a canvas the width is undefined, which isn't above 1, so the loop goes on.
        while (!(document.querySelector('[role="dialog"] canvas')?.width > 1))
          await new Promise(requestAnimationFrame)
        return performance.now() - started
      }),
    )
    await page.keyboard.press('Escape')
    // A canvas left from this round would end the next round's loop at once.
    await page.locator('[role="dialog"] canvas').waitFor({ state: 'detached' })
  }
  await app.quit()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  return [
    ['the first is ready to draw on', `${times[0].toFixed(0)} ms`],
    ['the next (wanted: below 150 ms)', `${median(times.slice(1)).toFixed(0)} ms`],
  ]
}
