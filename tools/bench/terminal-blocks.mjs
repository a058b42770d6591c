/*
 * Measures a shell pane that shows each command as a block, and compares it with the plain
 * terminal for a large output. watchWork runs at each page load and keeps its records in
 * window.work, which the other functions read for the time of the last key press. An observer is
 * started in the page before the key is pressed, and its result is fetched afterwards. The phases
 * share one pane, so each must end before the next begins, and the pane is cleared before the
 * blocks for the reload are made.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { addOwnProject, median, openApp } from './start.mjs'
import { leaf, MEGABYTE, share, showTabs, tab } from './terminal.mjs'

export const title = "Terminals: a shell's commands as blocks"

const ms = value => `${value.toFixed(value < 10 ? 1 : 0)} ms`

/** Runs in the page first: records the workers' answers, the time of key presses, and how long the page was blocked. */
function watchWork() {
  // An event's timeStamp and performance.now() use the same clock, so they can be subtracted.
  const work = (window.work = { answers: [], longest: 0, pressed: 0 })
  // The listener captures the event, as the page stops some key events before they reach the window.
  addEventListener('keydown', event => (work.pressed = event.timeStamp), { capture: true })
  const { Worker } = window
  // Must happen before the page creates its workers, as earlier ones would not be recorded. The
  // page's own listeners still get every message.
  window.Worker = class extends Worker {
    constructor(...args) {
      super(...args)
      this.addEventListener('message', ({ data }) => {
        if (data?.kind !== 'rendered') return
        // Work of the start is measured elsewhere.
        if (!work.answers.length) work.longest = 0
        // An answer can contain the rows of several blocks.
        work.answers.push(...data.ends.map(() => performance.now()))
      })
    }
  }
  // A message and a timer start each other without end. A task that blocks the page for 80 ms
  // delays the next message, so the longest gap becomes at least 80.
  let last = performance.now()
  const channel = new MessageChannel()
  channel.port1.onmessage = () => {
    const now = performance.now()
    work.longest = Math.max(work.longest, now - last)
    last = now
    setTimeout(() => channel.port2.postMessage(0))
  }
  channel.port2.postMessage(0)
}

const composer = page => page.getByLabel('Command', { exact: true }).first()
/** Starts an observer in the page before an action; returns a function that reads its result. */
async function watched(page, watch, given) {
  // The function travels as source text and its argument as JSON, so it can't use variables of
  // this module. The final 0 is the value of the expression; otherwise evaluate would wait here
  // for the promise, before the key is pressed.
  await page.evaluate(`window.seen = (${watch})(${JSON.stringify(given)}); 0`)
  return () => page.evaluate(() => window.seen)
}
/** Runs a command with Enter, and measures when its header and its last row are displayed. */
async function run(page, command, last) {
  await composer(page).fill(command)
  const times = await watched(
    page,
    ([command, last]) =>
      new Promise(done => {
        let header = 0
        // Measures in a later task, so that the rest of the page's current work is included.
        const drawn = tell => setTimeout(() => tell(performance.now() - window.work.pressed))
        const blocks = () => [...document.querySelectorAll('[data-block-header]')]
        // The new block is recognized by an id that differs from this one, which is undefined
        // while there are no blocks.
        const before = blocks().at(-1)?.dataset.blockId
        const check = () => {
          const now = blocks().at(-1)
          if (!header && now && now.dataset.blockId !== before && now.textContent.includes(command))
            drawn(time => (header = time))
          const rows = document.querySelectorAll(
            `.block-rows[data-block-id="${now?.dataset.blockId}"] [data-row]`,
          )
          // The text must match exactly. For the command echo "row" "7" the row is "row 7", which
          // the command's own text, with its quotes, can't be taken for.
          if (now?.dataset.blockId === before || rows[rows.length - 1]?.textContent !== last) return
          observer.disconnect()
          // Timers of equal delay run in order, so a header noticed in the same check already has
          // its time. If none was noticed, the time of the rows stands in for it.
          drawn(rows => done({ header: header || rows, rows }))
        }
        const observer = new MutationObserver(check)
        observer.observe(document.body, { childList: true, subtree: true, characterData: true })
      }),
    [command, last],
  )
  await page.keyboard.press('Enter')
  return times()
}
/** Types a letter into the empty command input, and measures when suggestions appear. */
async function openMenu(page) {
  await composer(page).fill('')
  // A menu left from the round before would end the loop below at once.
  await page.waitForFunction(() => !document.querySelector('[role=listbox]'))
  const time = await watched(page, async () => {
    while (!document.querySelector('[role=listbox]')) await new Promise(requestAnimationFrame)
    return performance.now() - window.work.pressed
  })
  // Filling the input sends no key press, so the time counts from this key.
  await page.keyboard.press('e')
  return time()
}
/** Time until the last line of a large output is displayed, as blocks or in a plain terminal. */
async function measureFlood(page, isRaw) {
  // For "done483920" the command ends in echo done""483920. The shell joins the two parts, so the
  // whole word appears in the output but not in the command as it is displayed.
  const word = `done${Math.random().toString().slice(2, 8)}`
  const command = `cat big; echo ${word.slice(0, 4)}""${word.slice(4)}`
  if (isRaw) {
    // The plain terminal has no command input, so it is clicked for focus and typed into.
    await page.locator('.xterm').first().click()
    await page.keyboard.type(command)
  } else await composer(page).fill(command)
  const end = await watched(
    page,
    async word => {
      while (
        ![...document.querySelectorAll('.xterm-rows, .block-rows')].some(rows =>
          rows.textContent.includes(word),
        )
      )
        await new Promise(done => setTimeout(done, 5))
      return performance.now()
    },
    word,
  )
  // Taken from the page's clock like the end, as performance.now() in this process counts from
  // another moment.
  const started = await page.evaluate(() => performance.now())
  await page.keyboard.press('Enter')
  const time = (await end()) - started
  // Lets the page finish remaining work, so that it doesn't slow the next measurement.
  await page.waitForTimeout(2000)
  return time
}
async function heapSize(page) {
  const session = await page.context().newCDPSession(page)
  // Without it, garbage that is not yet collected would count as held memory.
  await session.send('HeapProfiler.collectGarbage')
  const { usedSize } = await session.send('Runtime.getHeapUsage')
  await session.detach()
  return usedSize / 2 ** 20
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const cwd = join(folder, 'shop')
  mkdirSync(cwd)
  const megabytes = Number(process.env.BENCH_MEGABYTES ?? 100)
  const count = Number(process.env.BENCH_BLOCKS ?? 1000)
  writeFileSync(join(cwd, 'big'), MEGABYTE.repeat(megabytes))
  const app = await openApp(folder)
  const { page } = app
  try {
    // Takes effect at the next load; the page that is open now has no window.work.
    await page.addInitScript(watchWork)
    const { projects } = await addOwnProject(page, cwd)
    const shell = {
      kind: 'shell',
      scope: 'project',
      projectId: projects[0].id,
      groupId: null,
      label: 'Shell',
      cwd,
    }
    const show = (asBlocks = true) => showTabs(page, [tab('shell', leaf('shell', shell))], { asBlocks })
    await show()
    await composer(page).waitFor()

    const short = []
    for (let n = 0; n < 40; n++) {
      short.push(await run(page, `echo "row" "${n}"`, `row ${n}`))
      await page.waitForTimeout(60)
    }
    const headers = short.map(({ header }) => header)
    const rows = short.map(({ rows }) => rows)

    const menus = []
    for (let n = 0; n < 40; n++) {
      menus.push(await openMenu(page))
      await page.waitForTimeout(60)
    }

    const before = await heapSize(page)
    // The sleep keeps the command running while the heap is read after four seconds. With the four
    // seconds that follow, it has time to end before the next command.
    await composer(page).fill('seq 200000; sleep 6')
    await page.keyboard.press('Enter')
    await page.waitForTimeout(4000)
    const held = (await heapSize(page)) - before
    await page.waitForTimeout(4000)

    // The faster of two runs is reported.
    const blocks = [await measureFlood(page, false), await measureFlood(page, false)]

    // Removes the earlier output, so that the reload has to render just the blocks made below.
    await page.evaluate(() => window.sidecar.invoke('clear_terminal_pane', { paneId: 'shell' }))
    for (let n = 0; n < count; n++) {
      await composer(page).fill('seq 50')
      await page.keyboard.press('Enter')
      await page.waitForFunction(
        () => !document.querySelector('[data-prompt-action][aria-label="Stop command"]'),
      )
    }
    await show()
    // Rows are counted per block, not per message. The loop gives up after about 20 seconds, which
    // is why the result names the number of blocks that really arrived.
    const isDone = () => page.evaluate(count => window.work.answers.length >= count, count)
    for (let n = 0; n < 100 && !(await isDone()); n++) await page.waitForTimeout(200)
    const { answers, longest } = await page.evaluate(() => window.work)
    // Runs from the first answer to the last, so loading the page isn't included.
    const all = answers.at(-1) - answers[0]

    await show(false)
    await page.waitForTimeout(1000)
    const raw = [await measureFlood(page, true), await measureFlood(page, true)]
    return [
      ['Enter until the header is drawn', `${ms(median(headers))}, 95 % ${ms(share(headers, 0.95))}`],
      ['Enter until a short output is there as rows', `${ms(median(rows))}, 95 % ${ms(share(rows, 0.95))}`],
      ['a key until the completion menu is drawn', `${ms(median(menus))}, 95 % ${ms(share(menus, 0.95))}`],
      ['200,000 lines of one running command, in the page', `${held.toFixed(0)} MB`],
      [`${answers.length} blocks of 50 lines, after a reload`, ms(all)],
      ['longest stop of the page meanwhile', ms(longest)],
      [`cat of ${megabytes} MB in blocks`, ms(Math.min(...blocks))],
      [`cat of ${megabytes} MB in the plain terminal`, ms(Math.min(...raw))],
    ]
  } finally {
    // The application has its profile in this folder, so it must end before the folder is removed.
    await app.quit()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
