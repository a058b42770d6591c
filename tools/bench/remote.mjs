/*
 * Measures a phone that is paired with the desktop app, played by a second browser with a small
 * touch screen. Both show the same terminal, whose shell has a fixed prompt, so delays of keys can
 * be compared between them. The pairing link is made on the desktop, and the phone signs in with
 * it before anything is timed. The last measurements print many lines on the desktop, once beside
 * a responsive phone and once beside a blocked one.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { median, openApp } from './start.mjs'
import { installProbe, timeKeys } from './terminal.mjs'

export const title = 'A paired phone'

const ms = value => `${value.toFixed(value < 10 ? 1 : 0)} ms`

/** Time until the last of many lines is displayed on the desktop. */
async function timeLines(desk, word) {
  await desk.locator('.xterm').first().click()
  // The quotes keep the typed command from matching: it shows "end" "quick" with quotes, while
  // only the output has the plain text end quick.
  await desk.keyboard.type(`seq 200000; echo "end" "${word}"`)
  // Begins to watch before Enter is pressed and isn't awaited yet, so even very quick output can't
  // be missed. Both times come from the clock of the desktop's page, so they can be subtracted.
  const shown = desk.evaluate(text => window.probe.shows(text), `end ${word}`)
  const started = await desk.evaluate(() => performance.now())
  await desk.keyboard.press('Enter')
  return (await shown) - started
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const project = join(folder, 'shop')
  mkdirSync(project)
  // Sets a plain prompt and skips the user's startup file, so the wait for the prompt below works
  // on every machine.
  const scripts = { console: "PS1='> ' bash --norc" }
  writeFileSync(join(project, 'package.json'), JSON.stringify({ name: 'shop', scripts }))
  const app = await openApp(folder, 0, { ORVO_TEST_ADDRESS: '127.0.0.1', SHELL: '/bin/bash' })
  const { page: desk } = app
  const url = await desk.evaluate(async path => {
    await window.sidecar.invoke('trust_git_repository', { cwd: path })
    const { projects } = await window.sidecar.invoke('add_project', { path })
    await window.sidecar.invoke('scan_project', { projectId: projects[0].id })
    // The permission is saved before the link is made, as the phone is to open a terminal later.
    const remoteControlPermissions = { allowTerminals: true }
    await window.sidecar.invoke('save_settings', {
      settings: { terminalBlocksEnabled: false, remoteControlPermissions },
    })
    return (await window.sidecar.invoke('create_remote_pairing_link')).url
  }, project)
  await desk.reload()
  await desk.getByRole('tab', { name: 'Scripts' }).click()
  await desk.getByRole('treeitem', { name: 'console' }).click()
  await desk.getByRole('button', { name: 'Run script' }).first().click()
  await desk.getByText('> ').first().waitFor()

  const browser = await chromium.launch({ executablePath: process.env.ORVO_BROWSER ?? '/usr/bin/chromium' })
  const phone = await browser.newPage({
    ignoreHTTPSErrors: true,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  })
  const signedIn = () =>
    phone.waitForFunction(() => window.sidecar && performance.now(), null, { polling: 5 })
  await phone.goto(url)
  await signedIn()
  const returns = []
  for (let n = 0; n < 5; n++) {
    // Returns as soon as the new document begins, so the check starts early. The old page can no
    // longer satisfy it by then.
    await phone.reload({ waitUntil: 'commit' })
    returns.push(await (await signedIn()).jsonValue())
  }
  await phone.getByRole('button', { name: 'More' }).tap()
  await phone.getByRole('button', { name: 'Scripts' }).tap()
  await phone.getByRole('treeitem', { name: 'console' }).tap()
  await phone.locator('[data-test=mobile-script-open-terminal]').tap()
  await phone.locator('.xterm').tap()
  // A reload would discard the probe, so it is installed only after the last one, when both pages
  // show the terminal.
  for (const page of [desk, phone]) await page.evaluate(installProbe)
  const way = await phone.evaluate(async () => {
    const times = []
    for (let n = 0; n < 50; n++) {
      // Timed within the page and one after another, so each value is a single round trip without
      // the cost of steering the browser.
      const started = performance.now()
      await window.sidecar.invoke('list_activity')
      times.push(performance.now() - started)
    }
    return times
  })
  const onPhone = await timeKeys(phone, false, 60)
  // Drops what the key measurement left at the prompt, so the next input in this shared shell
  // starts on an empty line.
  await phone.keyboard.press('Control+c')
  await desk.locator('.xterm').first().click()
  const onDesk = await timeKeys(desk, false, 60)
  await desk.keyboard.press('Control+c')

  const beside = await timeLines(desk, 'quick')
  // The phone's page is blocked and receives nothing during the measurement.
  const blocked = phone.evaluate(() => {
    const end = performance.now() + 8000
    while (performance.now() < end);
  })
  const besideSlow = await timeLines(desk, 'slow')
  // The loop has to finish before the browser is closed, or the pending call would fail.
  await blocked

  await browser.close()
  await app.quit()
  rmSync(folder, { recursive: true, force: true })
  return [
    ['A key on the phone, until it is drawn there', ms(median(onPhone))],
    ['… on the desktop, in the same terminal', ms(median(onDesk))],
    ['A small question from the phone, there and back', ms(median(way))],
    ['The phone opens the page again, until it is signed in', ms(median(returns))],
    ['200,000 lines on the desktop, beside a phone', ms(beside)],
    ['… beside a phone that takes nothing', ms(besideSlow)],
  ]
}
