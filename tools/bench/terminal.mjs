/*
 * Measures how fast the app's terminals take in output, echo keys, open and leave the page
 * responsive, and returns rows of a label and a formatted value. `measure` prepares a temporary
 * project with a large file, opens the app and runs the measurements one after another in the same
 * window. The timing itself happens in the page, through functions kept in `window.probe`, so that
 * both ends of an interval come from the page's clock. `showTabs` reloads the page and installs
 * the probe again. What is added to the page afterwards, such as the widget's script and its size,
 * lasts only until the next call, so measurements with a bare widget must come before that.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../root.mjs'
import { addOwnProject, median, openApp } from './start.mjs'

export const title = 'Terminals'

const ms = value => `${value.toFixed(value < 10 ? 1 : 0)} ms`
/**
 * Sorts a copy and takes the value at the rounded-down position: of 40 times and a part of 0.95,
 * that is index 38, the second largest. `part` must stay below 1, as 1 would point past the end.
 */
export const share = (list, part) => list.toSorted((a, b) => a - b)[Math.floor(list.length * part)]

/** A megabyte of typical output of compilers and test runners, with some colours. */
export const MEGABYTE = (() => {
  let text = ''
  // Whole lines are added until there are at least 2 ** 20 characters. The encoded text is
  // somewhat larger, because `✓` is one character but three bytes in UTF-8.
  for (let n = 0; text.length < 2 ** 20; n++)
    text += `\u001b[32m✓\u001b[0m src/part-${n}/thing.test.ts \u001b[2m(${n % 17} tests)\u001b[0m ${n % 97} ms\r\n`
  return text
})()

/** Runs in the page: functions that the measurements share. */
export function installProbe() {
  // The function is sent to the page as source text, so nothing in it can use this module's
  // variables or imports.
  window.probe = {
    /** Resolves after the next frame. */
    drawn: () => new Promise(done => requestAnimationFrame(() => setTimeout(done))),
    /** Resolves at the end of the current frame, for callers that run while it is prepared. */
    frameEnd: () => new Promise(done => setTimeout(done)),
    // Finds the first terminal in the document, or null while none is there, which
    // `measureOpening` uses to wait for one.
    rows: () => document.querySelector('[data-terminal-surface] .xterm-rows'),
    /** Time at which a terminal first displays a text. */
    async shows(text, rows = this.rows()) {
      // The text is checked before observing, so one that is already there ends the wait at once.
      // Nothing is awaited between the check and `observe`, so no change is lost between them.
      // Observers are called before the frame is painted, hence the `frameEnd` afterwards.
      while (!rows.textContent.includes(text))
        await new Promise(done => {
          const observer = new MutationObserver(() => (observer.disconnect(), done()))
          observer.observe(rows, { childList: true, subtree: true, characterData: true })
        })
      await this.frameEnd()
      return performance.now()
    },
    /** Opens only the terminal widget, configured like the application's and over the whole window. */
    async bare() {
      const place = document.body.appendChild(document.createElement('div'))
      place.style.cssText = 'position:fixed;inset:0;z-index:1000;background:white'
      // `window.Terminal` exists only after `measure` has evaluated the library's script. The size
      // is that of the app's own terminal, so that both draw equally many cells.
      const widget = new window.Terminal({
        fontFamily: '"JetBrains Mono", monospace',
        fontSize: 13,
        minimumContrastRatio: 7,
        allowTransparency: true,
        scrollback: 900,
        ...window.probe.size,
      })
      widget.open(place)
      await this.drawn()
      return {
        widget,
        rows: place.querySelector('.xterm-rows'),
        end: () => (widget.dispose(), place.remove()),
      }
    },
  }
}

async function measureFlood(page, megabytes) {
  const bare = () =>
    page.evaluate(
      async ([text, count]) => {
        const { widget, end } = await window.probe.bare()
        const bytes = new TextEncoder().encode(text)
        const started = performance.now()
        let open = 0
        for (let n = 0; n < count; n++)
          for (let at = 0; at < bytes.length; at += 65536) {
            const piece = bytes.slice(at, at + 65536)
            // `open` counts the bytes that the widget has been given but hasn't processed. Sixteen
            // full pieces make exactly 2 ** 20, so the seventeenth makes the loop wait until
            // callbacks have lowered the count. This keeps the widget's queue short however many
            // megabytes are written.
            open += piece.length
            widget.write(piece, () => (open -= piece.length))
            while (open > 2 ** 20) await new Promise(done => setTimeout(done))
          }
        // Writes are processed in order, so the callback of this empty one tells that all the
        // pieces before it are done.
        await new Promise(done => widget.write('', done))
        await window.probe.drawn()
        const time = performance.now() - started
        end()
        return time
      },
      [MEGABYTE, megabytes],
    )
  const ours = async n => {
    await page.locator('.xterm').first().click()
    // The quotes keep the typed command from matching: the terminal shows `"shown" "0"` while
    // typing, and `shown 0` only when `echo` runs after `cat`. The number tells the rounds apart.
    await page.keyboard.type(`cat big; echo "shown" "${n}"`)
    // Deliberately not awaited yet: the page must be watching before Enter is pressed. The start
    // is read from the page too, as the clocks of the page and of Node.js have different origins.
    const end = page.evaluate(text => window.probe.shows(text), `shown ${n}`)
    const started = await page.evaluate(() => performance.now())
    await page.keyboard.press('Enter')
    return (await end) - started
  }
  const times = { bare: [], ours: [] }
  for (let n = 0; n < 3; n++) {
    times.bare.push(await bare())
    times.ours.push(await ours(n))
  }
  return { bare: median(times.bare), ours: median(times.ours) }
}

/** Time from each key press until it is displayed, in the first terminal or in a bare widget. */
export async function timeKeys(page, isBare, count = 150) {
  await page.evaluate(async isBare => {
    if (isBare) {
      const bare = await window.probe.bare()
      // The widget writes back what is typed, without a shell or the host, which gives the lower
      // limit for the app's terminal.
      bare.widget.onData(text => bare.widget.write(text))
      bare.widget.focus()
      window.probe.current = bare
    }
    const rows = isBare ? window.probe.current.rows : window.probe.rows()
    window.probe.times = []
    let pressed = 0
    // Listens in the capture phase, so the key is noted before the terminal handles it.
    // `timeStamp` has the same origin as `performance.now()` and also covers the time that the
    // event waited for a busy page.
    window.probe.onKey = event => (pressed = event.timeStamp)
    addEventListener('keydown', window.probe.onKey, true)
    window.probe.observer = new MutationObserver(async () => {
      // The blinking cursor also changes the DOM.
      const text = rows.textContent
      // Counts only the first change of text after a key. Clearing `pressed` before the wait below
      // keeps further changes from adding a second time for the same key.
      if (!pressed || text === window.probe.text) return
      const from = pressed
      pressed = 0
      window.probe.text = text
      await window.probe.frameEnd()
      window.probe.times.push(performance.now() - from)
    })
    window.probe.text = rows.textContent
    window.probe.observer.observe(rows, { childList: true, subtree: true, characterData: true })
  }, isBare)
  for (let n = 0; n < count; n++) {
    // Starts waiting before the key is pressed, for one entry more than there is now. After 5
    // seconds it gives up, so a key that is never displayed makes the list shorter instead of
    // stopping the benchmark.
    const shown = page.evaluate(
      async n => {
        const end = performance.now() + 5000
        while (window.probe.times.length <= n && performance.now() < end)
          await new Promise(done => setTimeout(done, 10))
      },
      await page.evaluate(() => window.probe.times.length),
    )
    await page.keyboard.press('abcdefgh'[n % 8])
    await shown
  }
  return page.evaluate(() => {
    removeEventListener('keydown', window.probe.onKey, true)
    window.probe.observer.disconnect()
    // Only a bare widget has set `current`. It is cleared below, so that a later call for the
    // app's terminal doesn't end the same widget twice.
    window.probe.current?.end()
    window.probe.current = null
    return window.probe.times
  })
}
/**
 * Needs `cat` running in the first terminal, which `measure` starts. Control+c ends it, so that
 * the idle measurement finds only the shell.
 */
async function measureKeys(page) {
  const inside = await timeKeys(page, true)
  await page.locator('.xterm').first().click()
  const through = await timeKeys(page, false)
  await page.keyboard.press('Control+c')
  return { inside, through }
}

/** Processor time of a process and all its descendants, in seconds. */
function processorTime(pid) {
  const programs = readdirSync('/proc').flatMap(name => {
    try {
      // Names in `/proc` that aren't numbers become `NaN`, and processes may end while the list is
      // read. Both make the reading fail, and the entry is left out.
      const text = readFileSync(`/proc/${Number(name)}/stat`, 'latin1')
      // The program's name stands in parentheses and may itself contain spaces or parentheses, so
      // fields are counted after the last one. There, index 1 is the parent, and 11 and 12 are the
      // ticks in user and kernel mode.
      const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
      return [
        { pid: Number(name), parent: Number(fields[1]), ticks: Number(fields[11]) + Number(fields[12]) },
      ]
    } catch {
      return []
    }
  })
  const own = [pid]
  // `own` grows while it is iterated, and the loop also visits what is appended, so children of
  // children are found as well.
  for (const one of own) for (const { pid, parent } of programs) if (parent === one) own.push(pid)
  return programs.reduce((sum, { pid, ticks }) => sum + (own.includes(pid) ? ticks : 0), 0) / 100
}
async function measureIdle(app) {
  await app.page.locator('.xterm').first().click()
  // Waits until the browser has cleaned up after the previous measurement.
  await app.page.waitForTimeout(25_000)
  const before = processorTime(app.host.pid)
  await app.page.waitForTimeout(10_000)
  // Seconds of processor time per second: 0.2 s used within the 10 s gives 0.02, shown as 2.0 %.
  return (processorTime(app.host.pid) - before) / 10
}

export const leaf = (id, binding) => ({
  kind: 'terminal',
  id,
  binding,
  scriptId: null,
  titleOverride: null,
  envBindings: null,
  pinnedEnvId: null,
})
/**
 * Halves the list and turns the direction at each level, which gives a grid rather than thin
 * strips: ten leaves become 5 and 5, then 3 and 2 each. Needs at least one leaf, as the recursion
 * ends only at a single one.
 */
export function beside(leaves, direction = 'horizontal') {
  if (leaves.length === 1) return leaves[0]
  const half = Math.ceil(leaves.length / 2)
  const next = direction === 'horizontal' ? 'vertical' : 'horizontal'
  const [first, second] = [beside(leaves.slice(0, half), next), beside(leaves.slice(half), next)]
  return { kind: 'split', id: `split-${leaves[0].id}`, direction, ratio: 0.5, first, second }
}
/** Opens tabs with shells, as plain terminals unless `asBlocks` is set. */
export async function showTabs(page, tabs, { asBlocks = false } = {}) {
  // Waits until the page has saved its own tabs, which would otherwise overwrite these.
  await page.waitForTimeout(500)
  await page.evaluate(
    async ([tabs, terminalBlocksEnabled]) => {
      // Only the tabs and the active one are replaced; the rest of the saved state is written back
      // as it was read. The first tab becomes the active one.
      const { workspace, explorer } = await window.sidecar.invoke('get_app_state')
      await window.sidecar.invoke('save_ui_state', {
        workspace: { ...workspace, tabs, activeTabId: tabs[0].id },
        explorer,
      })
      await window.sidecar.invoke('save_settings', { settings: { terminalBlocksEnabled } })
    },
    [tabs, asBlocks],
  )
  await page.reload()
  await page.getByLabel('Project explorer', { exact: true }).waitFor()
  // The reload has discarded `window.probe`, so it is installed anew once the page is there.
  await page.evaluate(installProbe)
}
export const tab = (id, root) => ({ id, kind: 'workspace', name: id, root, dirty: false, readOnly: false })

/** Ten terminals with endless output. */
export const busyTerminals = (cwd, name, command) =>
  Array.from({ length: 10 }, (_, n) =>
    leaf(`${name}-${n}`, { kind: 'customScript', name: `${name}-${n}`, command: `${command} # ${n}`, cwd }),
  )
/**
 * Prints 20,000 bytes and then pauses for 20 ms, so at most about 1 MB per second and terminal. It
 * reads `big` in the terminal's folder.
 */
export const MIXED = 'while :; do head -c 20000 big; sleep 0.02; done'

/** Measures clicks while the terminals are running. `begin` can start additional load. */
export async function measureClicks(page, terminals, begin) {
  const ids = terminals.map(({ id }) => id)
  await page.evaluate(ids => window.sidecar.invoke('start_terminal_panes', { paneIds: ids }), ids)
  await page.waitForTimeout(1500)
  await begin?.()
  const { x, y } = await page
    .locator('[role=tab]:not([aria-label="Project explorer panels"] *)')
    .first()
    .boundingBox()
  const times = []
  for (let n = 0; n < 40; n++) {
    await page.evaluate(() => {
      // The listener must exist before the click. The braces around this statement keep `evaluate`
      // from returning the promise, which would wait for a click that hasn't happened yet.
      window.probe.answer = new Promise(done =>
        addEventListener(
          'click',
          async event => {
            await window.probe.drawn()
            done(performance.now() - event.timeStamp)
          },
          { once: true },
        ),
      )
    })
    await page.mouse.click(x + 10, y + 10)
    times.push(await page.evaluate(() => window.probe.answer))
    await page.waitForTimeout(50)
  }
  await page.evaluate(ids => window.sidecar.invoke('stop_terminal_panes', { paneIds: ids }), ids)
  return times
}
async function measureBusy(page, cwd, name, command) {
  const terminals = busyTerminals(cwd, name, command)
  await showTabs(page, [tab('busy', beside(terminals))])
  return measureClicks(page, terminals)
}

/** Measures typing in a terminal while ten others have endless output. */
async function measureKeysBeside(page, cwd) {
  const script = (name, command) => leaf(name, { kind: 'customScript', name, command, cwd })
  const names = Array.from({ length: 10 }, (_, n) => `flood-${n}`)
  const floods = names.map((name, n) => script(name, `yes ${n}`))
  // The terminal for typing comes first, because both the click below and `probe.rows()` take the
  // first one in the document.
  await showTabs(page, [tab('typing', beside([script('typing', 'cat'), ...floods]))])
  const all = ['typing', ...names]
  await page.evaluate(ids => window.sidecar.invoke('start_terminal_panes', { paneIds: ids }), all)
  await page.waitForTimeout(3000)
  await page.locator('.xterm').first().click()
  const times = await timeKeys(page, false, 60)
  await page.evaluate(ids => window.sidecar.invoke('stop_terminal_panes', { paneIds: ids }), all)
  return times
}

/** Time from the click on a tab until a terminal with two megabytes of output displays its end. */
async function measureOpening(page, cwd) {
  const binding = {
    kind: 'customScript',
    name: 'long',
    command: 'head -c 3000000 big; echo; echo "all" "there"',
    cwd,
  }
  const tabs = [tab('long', leaf('long', binding)), tab('other', null)]
  await showTabs(page, tabs)
  await page.evaluate(() => window.sidecar.invoke('start_terminal_panes', { paneIds: ['long'] }))
  await page.evaluate(() => window.probe.shows('all there'))
  const times = []
  for (let n = 0; n < 8; n++) {
    // Reversed, the empty tab is first and therefore active, so the long terminal isn't shown
    // until the click. Its program isn't started again: the text must come from output kept
    // outside the page.
    await showTabs(page, tabs.toReversed())
    await page.waitForTimeout(500)
    times.push(
      await page.evaluate(async () => {
        const started = performance.now()
        const tabs = [...document.querySelectorAll('[role=tab]')]
        tabs.find(({ textContent }) => textContent.includes('long')).click()
        // The terminal may appear some frames after the click, and `shows` needs an element to
        // observe.
        while (!window.probe.rows()) await new Promise(done => requestAnimationFrame(done))
        return (await window.probe.shows('all there')) - started
      }),
    )
  }
  return times
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const cwd = join(folder, 'shop')
  mkdirSync(cwd)
  // Sets both the size of the file for `cat` and the number of rounds for the bare widget, so that
  // the two times compare equal amounts.
  const megabytes = Number(process.env.BENCH_MEGABYTES ?? 100)
  writeFileSync(join(cwd, 'big'), MEGABYTE.repeat(megabytes))
  const app = await openApp(folder)
  const { page } = app
  try {
    const { projects } = await addOwnProject(page, cwd)
    const shell = {
      kind: 'shell',
      scope: 'project',
      projectId: projects[0].id,
      groupId: null,
      label: 'Shell',
      cwd,
    }
    await showTabs(page, [tab('shell', leaf('shell', shell))])
    await page.evaluate(
      readFileSync(join(root, 'node_modules', '@xterm', 'xterm', 'lib', 'xterm.js'), 'utf8'),
    )
    await page.locator('.xterm').first().click()
    await page.keyboard.type('echo "width" "$COLUMNS" "$LINES"\r')
    await page.waitForTimeout(500)
    await page.evaluate(() => {
      // Matches only the output, such as `width 120 40`, since the typed command has quotes after
      // `width`. Without a match, 120 columns and 40 rows are used.
      const [, cols, rows] = /width (\d+) (\d+)/.exec(window.probe.rows().textContent) ?? [0, 120, 40]
      window.probe.size = { cols: Number(cols), rows: Number(rows) }
    })
    const flood = await measureFlood(page, megabytes)
    await page.keyboard.type('cat\r')
    const keys = await measureKeys(page)
    const idle = process.platform === 'linux' ? await measureIdle(app) : null
    const typing = await measureKeysBeside(page, cwd)
    const opening = await measureOpening(page, cwd)
    const busy = await measureBusy(page, cwd, 'mixed', MIXED)
    const endless = await measureBusy(page, cwd, 'endless', 'while :; do echo x; done')
    return [
      [`${megabytes} MB written into the widget alone`, ms(flood.bare)],
      [
        `the same by cat until the end is shown (aim: at most 1.2 times)`,
        `${ms(flood.ours)}, ${(flood.ours / flood.bare).toFixed(2)} times`,
      ],
      ['a key echoed inside the page, median', ms(median(keys.inside))],
      [
        'a key echoed by a program, median (aim: at most 5 ms more)',
        `${ms(median(keys.through))}, 95 % ${ms(share(keys.through, 0.95))}`,
      ],
      [
        'the same beside ten that run `yes`, median (aim: 30 ms)',
        `${ms(median(typing))}, 95 % ${ms(share(typing, 0.95))}`,
      ],
      [
        'an idle window with a terminal, of one processor (aim: 1 %)',
        idle === null ? 'not measured here' : `${(100 * idle).toFixed(1)} %`,
      ],
      [
        'a click beside ten busy terminals, 95 % (aim: 100 ms)',
        `${ms(share(busy, 0.95))}, median ${ms(median(busy))}`,
      ],
      [
        'the same beside ten that print a letter without end',
        `${ms(share(endless, 0.95))}, median ${ms(median(endless))}`,
      ],
      ['a pane with 2 MB behind it, median (aim: 150 ms)', ms(median(opening))],
    ]
  } finally {
    // Quits the app first, as its terminals work inside the folder that is removed next.
    await app.quit()
    rmSync(folder, { recursive: true, force: true })
  }
}
