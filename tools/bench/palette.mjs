/*
 * Measures the command palette in a project with 5,000 scripts, and then how fast the settings
 * open. The project is written to disk, added and scanned through the backend, and the page is
 * reloaded so that it starts with the scripts. The times are taken inside the page by one helper,
 * which acts and then polls until an element is visible, so the messages between this process and
 * the browser aren't part of them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, openApp } from './start.mjs'

export const title = 'Command palette and settings'

const SCRIPTS = 5_000

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  const words = ['build', 'test', 'deploy', 'watch', 'lint', 'release', 'bundle']
  // The number makes every name unique, so turning the pairs into an object loses none. The words
  // repeat every seven scripts: build:part-0, test:part-1, and build:part-7 again.
  const scripts = Array.from({ length: SCRIPTS }, (_, n) => [`${words[n % words.length]}:part-${n}`, 'true'])
  writeFileSync(join(project, 'package.json'), JSON.stringify({ scripts: Object.fromEntries(scripts) }))

  const app = await openApp(folder)
  const { page } = app
  await page.evaluate(async path => {
    await window.sidecar.invoke('trust_git_repository', { cwd: path })
    const { projects } = await window.sidecar.invoke('add_project', { path })
    // Takes the first project of the answer, which is the right one only as long as the profile
    // holds no other.
    await window.sidecar.invoke('scan_project', { projectId: projects[0].id })
  }, project)
  await page.reload()
  await page.getByRole('tab', { name: 'Scripts' }).click()
  // The tree shows this script only after the scan's result has reached the page, so typing
  // doesn't compete with loading.
  await page.getByRole('treeitem', { name: 'build:part-0', exact: true }).first().waitFor()

  /** Time from an action in the page until its result is laid out, which the next frame displays. */
  const timed = (selector, act) =>
    page.evaluate(
      async ([selector, act]) => {
        // The action is either a click on the element that a selector names, or new text for the
        // focused input, followed by the event that a script's change doesn't fire by itself.
        const started = performance.now()
        const [kind, value] = act
        if (kind === 'click') document.querySelector(value).click()
        else {
          const input = document.activeElement
          input.value = value
          input.dispatchEvent(new InputEvent('input', { bubbles: true }))
        }
        // Yields at least once before the first check, so the page can handle the action even if a
        // matching element was visible already.
        do await new Promise(done => setTimeout(done))
        while (!document.querySelector(selector)?.checkVisibility())
        // Reading a rectangle makes the browser finish the layout before the clock is read.
        document.body.getBoundingClientRect()
        return performance.now() - started
      },
      [selector, act],
    )

  await page.keyboard.press('Control+k')
  await page.getByRole('combobox').waitFor()
  // The minimum time that a person needs between the shortcut and the first letter.
  await new Promise(done => setTimeout(done, 200))
  const keys = []
  for (const text of ['deploy part 41', 'rlease 99', 'settings theme', 'wp12'])
    for (let end = 1; end <= text.length; end++) {
      // Each prefix is timed, so the four texts give 14, 9, 14 and 4 values. They include words in
      // part, a misspelling and initials.
      keys.push(await timed('[role=option]', ['type', text.slice(0, end)]))
    }
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  const opened = []
  for (let n = 0; n < 6; n++) {
    opened.push(await timed('[data-settings-field]', ['click', 'button[aria-label="Settings"]']))
    // Escape is pressed only once the focus is in the dialog, so that the key reaches it.
    await page.locator('[role=dialog]:focus-within').waitFor()
    await page.keyboard.press('Escape')
    // Without this wait the next round could find the old fields still visible and end too early.
    await page.locator('[data-settings-field]').first().waitFor({ state: 'hidden' })
  }
  await app.quit()
  rmSync(folder, { recursive: true, force: true })
  const ms = value => `${value.toFixed(1)} ms`
  // The lists are still in the order of measurement here, so the first key can be told from the
  // rest, and the first opening of the settings, which is slower to prepare, is left out of its
  // median.
  return [
    [`from a key to its results among ${SCRIPTS} scripts, median (aim: 16 ms)`, ms(median(keys))],
    ['the first of these', ms(keys[0])],
    ['the slowest of these', ms(Math.max(...keys))],
    ['opening the settings again, median (aim: under 100 ms)', ms(median(opened.slice(1)))],
  ]
}
