/*
 * Drives the real app window to time how a long AI thread opens, scrolls and takes a new answer
 * from a scripted agent. Three app starts share one temporary folder. The first creates a thread,
 * which is lengthened on disk while the app is closed, the second adds a short thread beside it,
 * and the third does the measuring. Prompts go in through `say`, and `settled` holds the flow
 * until an answer has ended. The result is a list of label and value pairs.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../root.mjs'
import { lengthen, TURNS } from './ai-threads.mjs'
import { measureScrolling, median, openApp } from './start.mjs'

export const title = 'AI threads on the page'

async function say(page, text) {
  await page.getByRole('textbox', { name: 'Prompt' }).click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}
const transcript = '[data-ai-transcript]'
/**
 * Polls four times a second until the send button is there and the last answer block contains the
 * text. Looking at the last block alone keeps an earlier answer with the same words from ending
 * the wait. With no block yet, the check is undefined and polling goes on.
 */
async function settled(page, text) {
  const isSettled = text =>
    document.querySelector('[aria-label="Send message"]') &&
    [...document.querySelectorAll('.ai-markdown')].at(-1)?.textContent.includes(text)
  while (!(await page.evaluate(isSettled, text))) await new Promise(done => setTimeout(done, 250))
}

/** Measures the work of the page's main thread during an answer, and the longest delay of a timer. */
async function measureAnswer(page, prompt) {
  const cdp = await page.context().newCDPSession(page)
  // With `threadTicks`, the durations count processor time of the thread and not time on the
  // clock, so waiting adds nothing. `TaskDuration` comes in seconds, hence the factor 1000 below.
  await cdp.send('Performance.enable', { timeDomain: 'threadTicks' })
  const worked = async () => {
    const { metrics } = await cdp.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration').value * 1000
  }
  await page.evaluate(() => {
    window.late = []
    // Every timer is told when it is due, so the difference on arrival is the time for which the
    // page kept it waiting. The next one is set only after that, 5 ms ahead.
    const tick = due => {
      window.late.push(performance.now() - due)
      window.ticking = setTimeout(tick, 5, performance.now() + 5)
    }
    tick(performance.now())
  })
  // One second at rest gives the base load per second, with the cost of the ticking timer
  // included.
  const idle = await worked()
  await new Promise(done => setTimeout(done, 1000))
  const before = await worked()
  const started = performance.now()
  await say(page, prompt)
  await settled(page, 'The end.')
  const seconds = (performance.now() - started) / 1000
  const after = await worked()
  const late = await page.evaluate(() => {
    clearTimeout(window.ticking)
    return window.late.toSorted((a, b) => a - b)
  })
  // The base load is taken off for the length of the answer. With idle 100, before 110, after 560
  // and 3 seconds, the work is 450 - 10 * 3 = 420 ms.
  return { work: after - before - (before - idle) * seconds, late, seconds }
}

/** Time from the click on a thread's row until its transcript is rendered. */
async function measureOpening(page, row, text) {
  // Not awaited here, since the promise can only resolve after the click below.
  const drawn = page.evaluate(
    text =>
      new Promise(done => {
        let clicked
        // An event's `timeStamp` has the same origin as `performance.now()`, so the two can be
        // subtracted. Capturing on the window sees the click before the row's own handlers run.
        addEventListener('click', ({ timeStamp }) => (clicked = timeStamp), { capture: true, once: true })
        const isShown = element => element.checkVisibility() && element.textContent.includes(text)
        function look() {
          // Without the check of `clicked`, a transcript that is already on display would end the
          // search before the click.
          const isDrawn = clicked && [...document.querySelectorAll('.ai-markdown')].some(isShown)
          // This frame displays the transcript.
          if (isDrawn) requestAnimationFrame(() => done(performance.now() - clicked))
          else requestAnimationFrame(look)
        }
        look()
      }),
    text,
  )
  await page.getByRole('treeitem').filter({ hasText: row }).click()
  return drawn
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  writeFileSync(join(project, 'package.json'), '{"scripts":{"build":"true"}}')
  process.env.ORVO_SCRIPTED_AGENT = join(root, 'tests', 'support', 'scripted-agent.mjs')
  process.env.ORVO_SCRIPTED_STEP_MS = '0'
  // Reassigned at each start, so that the `finally` block quits the instance started last.
  let app = await openApp(folder)
  try {
    await app.page.evaluate(async path => {
      const { settings } = await window.sidecar.invoke('get_app_state')
      await window.sidecar.invoke('save_settings', {
        settings: {
          ...settings,
          defaultAiProvider: 'scripted',
          enabledRegistryAgents: [{ id: 'scripted', env: {} }],
        },
      })
      await window.sidecar.invoke('trust_git_repository', { cwd: path })
      await window.sidecar.invoke('add_project', { path })
    }, project)
    await app.page.reload()
    await app.page.getByRole('button', { name: 'Quick pane types' }).first().click()
    await app.page.getByRole('menuitem', { name: 'AI agent' }).click()
    await say(app.page, 'run')
    await settled(app.page, 'The check found 2 problems.')
    await app.quit()
    // Runs between two starts, while no app has the data folder open.
    lengthen(join(folder, 'profile', 'data'))
    app = await openApp(folder)
    // The first button of this name is the restored thread's tab, until its title is known.
    await app.page.getByRole('button', { name: 'New thread' }).last().click()
    // Once the old thread's text is hidden, the prompt can no longer land in that thread.
    await app.page.getByText('The check found').first().waitFor({ state: 'hidden' })
    await say(app.page, 'say Short')
    await settled(app.page, 'Short')
    await app.quit()
    app = await openApp(folder)
    const { page } = app
    await page.locator(transcript).getByText('Short').last().waitFor()
    // A second of rest keeps the work of starting out of the first opening.
    await new Promise(done => setTimeout(done, 1000))
    const first = await measureOpening(page, 'run', 'The check found')
    const again = []
    for (let i = 0; i < 5; i++) {
      // Goes back to the short thread, so that the long one has to be shown anew in each round.
      await measureOpening(page, 'Short', 'Short')
      again.push(await measureOpening(page, 'run', 'The check found'))
    }
    const scrolled = await measureScrolling(page, page.locator(transcript), -120)
    // Scrolling has left the transcript further up; the answers are measured at its end.
    await page.locator(transcript).press('End')
    const answer = await measureAnswer(page, 'prose 40 200')
    const flood = await measureAnswer(page, 'prose 100 2000')
    const ms = value => `${value.toFixed(0)} ms`
    // `late` is sorted upwards, so the last entry is the longest wait. Of 1000 entries, the 99 %
    // value is the one at index 990.
    const slow = ({ late }) => `${ms(late.at(-1))}, 99 % ${ms(late[Math.floor(late.length * 0.99)])}`
    return [
      [`opening a thread of ${TURNS} turns (under 300 ms)`, `${ms(first)}, ${ms(median(again))} again`],
      [
        'frames dropped while scrolling up through it (none)',
        `${scrolled.dropped} of ${scrolled.drawn + scrolled.dropped}, longest ${ms(scrolled.longest)}`,
      ],
      [`work for an answer of 40 KB in ${TURNS} turns (under 1 s)`, ms(answer.work)],
      ['  longest wait of the page meanwhile (at most 50 ms)', slow(answer)],
      ['the same for 100 KB in 2,000 pieces a second', ms(flood.work)],
      ['  longest wait of the page meanwhile (at most 50 ms)', slow(flood)],
    ]
  } finally {
    await app.quit()
    rmSync(folder, { recursive: true, force: true })
  }
}
