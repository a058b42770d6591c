/*
 * Measures how the task board copes with 2,000 tasks in a new project. The tasks are created
 * through the backend, then the page is reloaded and the board opened six times; the last opening
 * stays for the rest. Next, ten titles are changed behind the page's back, and finally a card is
 * dragged and dropped while watchFrames records the frames. The parts depend on this order, as the
 * later ones need the open board.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, openApp } from './start.mjs'

export const title = 'Task board'

const TASKS = 2_000
const FRAME = 1000 / 60
const ms = value => `${value.toFixed(value < 10 ? 1 : 0)} ms`
const pause = time => new Promise(done => setTimeout(done, time))

/** The longest time between two frames during an action, and the number of late frames. */
async function watchFrames(page, act) {
  // The list is kept on the window because a second call collects it after the action.
  await page.evaluate(() => {
    const frames = (window.benchFrames = [])
    const note = time => {
      frames.push(time)
      // Clearing the list on the window ends the loop: a callback that is still due adds its time
      // to the old array and asks for no further frame.
      if (window.benchFrames) requestAnimationFrame(note)
    }
    requestAnimationFrame(note)
  })
  await act()
  const times = await page.evaluate(() => {
    const frames = window.benchFrames
    window.benchFrames = null
    return frames
  })
  const gaps = times.slice(1).map((time, n) => time - times[n])
  // A frame is late when it comes more than 25 ms after the one before. Frames at 0, 17 and 50 ms
  // give gaps of 17 and 33, so one of two is late.
  return { longest: Math.max(...gaps), late: gaps.filter(gap => gap > FRAME * 1.5).length, all: gaps.length }
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  const app = await openApp(folder)
  const { page } = app
  await page.setViewportSize({ width: 1800, height: 1000 })
  await page.evaluate(
    async ([path, count]) => {
      const { invoke } = window.sidecar
      await invoke('trust_git_repository', { cwd: path })
      const { projects } = await invoke('add_project', { path })
      // The status repeats after four tasks and the size after three, so 1,500 tasks go to the
      // backlog and 500 are done. Tasks with an odd number also get a text with markup.
      const columns = ['backlog', 'backlog', 'backlog', 'done']
      const sizes = ['xs', 's', null]
      for (let n = 0; n < count; n++)
        await invoke('create_task', {
          projectId: projects[0].id,
          draft: {
            title: `Task number ${n} of a long list`,
            body:
              n % 2 ? `Some **words** about what is to be done, and [a link](https://example.org/${n})` : '',
            status: columns[n % columns.length],
            size: sizes[n % sizes.length],
          },
        })
    },
    [project, TASKS],
  )
  // The tasks were created past the page's own controls; after a reload it starts with all of
  // them, and without leftovers from 2,000 changes.
  await page.reload()
  await page.getByRole('treeitem', { name: 'project' }).first().waitFor()

  const opened = []
  for (let n = 0; n < 6; n++) {
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: 'Search' }).fill('View all tasks')
    const option = page.getByRole('option', { name: 'View all tasks' }).first()
    opened.push(
      await option.evaluate(async element => {
        const start = performance.now()
        element.click()
        // Each pass gives the page a turn before it looks for a visible card.
        do await new Promise(done => setTimeout(done))
        while (!document.querySelector('[data-task-card]')?.checkVisibility())
        // Forces the layout now. The timer set within the frame callback runs after that frame, so
        // its rendering is part of the time.
        document.body.getBoundingClientRect()
        await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
        return performance.now() - start
      }),
    )
    await pause(500)
    // Leaves the board open for the measurements below.
    if (n === 5) break
    await page.getByRole('button', { name: 'Pane actions' }).first().click()
    await page
      .getByRole('menuitem', { name: /^Close/ })
      .first()
      .click()
    // Otherwise the next round could find a card of the closed board and stop at once.
    await page.locator('[data-task-card]').first().waitFor({ state: 'detached' })
  }

  /** Simulates changes from another window. */
  const seen = []
  const redrawn = []
  for (let n = 0; n < 10; n++) {
    const [time, cards] = await page.evaluate(async n => {
      // Takes another position each round, from the second card to the eleventh. The element must
      // stay in the page, as the loop below reads the title from it; a card that was replaced
      // would never show the new one.
      const card = document.querySelectorAll('[data-task-card]')[n + 1]
      const changed = new Set()
      const observer = new MutationObserver(records => {
        for (const { target } of records) {
          const element = target instanceof Element ? target : target.parentElement
          // Changes within one card count once, others by their element: three in a card and one
          // in a column's heading make 2. Text nodes have no closest(), hence the parent above.
          changed.add(element.closest('[data-task-card]') ?? element)
        }
      })
      const board = card.closest('[data-shortcut-scope]')
      observer.observe(board, { subtree: true, childList: true, characterData: true, attributes: true })
      const start = performance.now()
      const title = `Changed elsewhere ${n}`
      // Not awaited, because the time until the title shows counts, not the reply.
      void window.sidecar.invoke('update_task', { taskId: card.dataset.taskCard, patch: { title } })
      do await new Promise(done => setTimeout(done))
      while (!card.textContent.includes(title))
      document.body.getBoundingClientRect()
      await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
      const time = performance.now() - start
      observer.disconnect()
      return [time, changed.size]
    }, n)
    seen.push(time)
    redrawn.push(cards)
  }

  const from = await page.locator('[data-task-card]').nth(2).boundingBox()
  // Gives the horizontal target of the drag; its height isn't used.
  const done = await page.locator('[data-task-column] [data-task-card]').last().boundingBox()
  // The same figures at rest show how many late frames come from the machine rather than from
  // dragging.
  const still = await watchFrames(page, () => pause(1500))
  const dragged = await watchFrames(page, async () => {
    await page.mouse.move(from.x + 80, from.y + 10)
    await page.mouse.down()
    // The pointer moves evenly sideways and swings up to 600 pixels down on the way. At the last
    // step the sine of 9 is about 0.41, so it ends about 247 pixels below where it started.
    for (let n = 1; n <= 90; n++) {
      const part = n / 90
      const x = from.x + 80 + (done.x - from.x) * part
      await page.mouse.move(x, from.y + 10 + 600 * Math.abs(Math.sin(part * 9)))
      await pause(10)
    }
  })
  // Watched apart, so that the work of the drop doesn't mix with that of the drag.
  const dropped = await watchFrames(page, async () => {
    await page.mouse.up()
    await pause(500)
  })
  await app.quit()
  rmSync(folder, { recursive: true, force: true })
  return [
    [`board of ${TASKS} tasks, first opening (aim: under 200 ms)`, ms(opened[0])],
    ['  again, median', ms(median(opened.slice(1)))],
    ['a change made elsewhere until it shows (aim: under 100 ms)', ms(median(seen))],
    ['  cards and other parts redrawn for it (aim: 1)', String(median(redrawn))],
    [
      'late frames while a card is dragged (aim: none)',
      `${dragged.late} of ${dragged.all}, ${ms(dragged.longest)}`,
    ],
    ['  while nothing happens', `${still.late} of ${still.all}, ${ms(still.longest)}`],
    ['longest frame when it is dropped', ms(dropped.longest)],
  ]
}
