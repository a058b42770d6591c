import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { addOwnProject, median, openApp } from './start.mjs'

export const title = 'A new terminal, until the output of a command that is inserted at once'

/** Runs in the page: time from the shortcut for a new terminal until the text is displayed. */
async function untilShown(text) {
  const started = await new Promise(done =>
    addEventListener('keydown', event => done(event.timeStamp), { capture: true, once: true }),
  )
  while (!document.body.textContent.includes(text)) await new Promise(done => requestAnimationFrame(done))
  return performance.now() - started
}

async function measureShell(shell) {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const app = await openApp(folder, 0, { SHELL: `/bin/${shell}` })
  const { page } = app
  const times = []
  try {
    await addOwnProject(page, folder)
    await page.reload()
    await page.getByLabel('Project explorer', { exact: true }).waitFor()
    for (let n = 0; n < 12; n++) {
      await page.keyboard.press('Control+t')
      await page.waitForTimeout(1000)
      const shown = page.evaluate(untilShown, `now${n}`)
      await page.waitForTimeout(50)
      await page.keyboard.press('t')
      // The command is inserted at once. Single letters would each wait for a frame, and distort the measurement.
      await page.keyboard.insertText(`echo "n"ow${n}`)
      await page.keyboard.press('Enter')
      times.push(await shown)
      await page.keyboard.press('Control+w')
      await page.waitForTimeout(300)
    }
  } finally {
    await app.quit()
    rmSync(folder, { recursive: true, force: true })
  }
  // The first terminals also load code, so they aren't counted.
  return median(times.slice(2))
}

export async function measure() {
  const figures = []
  for (const shell of ['bash', 'zsh', 'fish', 'sh'])
    figures.push([shell, `${(await measureShell(shell)).toFixed(0)} ms`])
  return figures
}
