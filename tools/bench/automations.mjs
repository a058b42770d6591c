/*
 * Measures two things about automations: how a loop of shell commands compares with the same loop
 * in a plain shell, and how smoothly the editor moves a large graph. Both automations are added
 * through the sidecar to a temporary project. The loop is judged by the times that its run
 * records, the editor by the gaps between animation frames during mouse input.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, openApp } from './start.mjs'

export const title = 'Automations'

const NODES = 500
const TURNS = 1000
/**
 * Lays the nodes out in rows of 25. Node 27 is in column 2 of row 1, at x = 80 + 2 * 240 = 560 and
 * y = 120 + 140 = 260.
 */
const node = (id, type, at, data) => ({
  id,
  type,
  position: { x: 80 + (at % 25) * 240, y: 120 + Math.floor(at / 25) * 140 },
  data: { label: id, ...data },
})

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  writeFileSync(join(project, 'package.json'), '{}')
  const app = await openApp(folder)
  const { page } = app
  // `evaluate` passes a single argument to the page, hence the pair.
  const invoke = (command, payload) =>
    page.evaluate(([name, args]) => window.sidecar.invoke(name, args), [command, payload])
  try {
    await invoke('trust_git_repository', { cwd: project })
    const { projects } = await invoke('add_project', { path: project })
    const add = (id, nodes, edges) => {
      const graph = { nodes, edges, viewport: null }
      const updatedAt = new Date().toISOString()
      return invoke('add_automation', {
        automation: { id, projectId: projects[0].id, name: id, enabled: true, updatedAt, graph },
      })
    }

    // The items are handed over as JSON text, from 0 to 999. They are run with a concurrency of 1,
    // one after another like the shell's loop.
    const list = JSON.stringify(Array.from({ length: TURNS }, (_, n) => n))
    await add(
      'loop',
      [
        node('go', 'manualTrigger', 0),
        node('each', 'forEachAction', 1, { items: list, itemVariable: 'item', concurrency: 1 }),
        node('step', 'runShellCommandAction', 2, { command: 'true {{ item }}' }),
      ],
      [
        { id: 'a', source: 'go', target: 'each', sourceHandle: null },
        { id: 'b', source: 'each', target: 'step', sourceHandle: 'each' },
      ],
    )
    await invoke('notify_automation_frontend_ready', null)
    // The two are measured alternately, so that other load on the machine affects both.
    const ratios = []
    for (let round = 0; round < 5; round++) {
      await invoke('fire_automation_trigger', { automationId: 'loop', triggerNodeId: 'go', focus: false })
      let run
      do {
        await new Promise(done => setTimeout(done, 200))
        ;[run] = await invoke('list_automation_debug_runs', { automationId: 'loop', limit: 1 })
      } while (!run || run.status === 'running')
      const started = performance.now()
      // Starts a new shell for every number, so that this side also pays for a process per
      // command.
      spawnSync('/bin/sh', ['-c', `for i in $(seq ${TURNS}); do /bin/sh -c "true $i"; done`], {
        cwd: project,
      })
      // The run's own start and end times are used, so the polling of 200 ms adds nothing. A run
      // of 3000 ms beside a shell's 1500 ms gives 2.
      ratios.push((run.finishedAtMs - run.startedAtMs) / (performance.now() - started))
    }

    const many = Array.from({ length: NODES }, (_, at) =>
      node(`n${at}`, at ? 'setVariableAction' : 'manualTrigger', at),
    )
    // Links the nodes to a chain. After `slice(1)` the index is one behind, so `n1` gets index 0
    // and thus the source `n0`.
    const edges = many
      .slice(1)
      .map(({ id }, at) => ({ id, source: `n${at}`, target: id, sourceHandle: null }))
    await add('large', many, edges)
    // The page starts afresh, with the new automation among those it can list.
    await page.reload()
    await page.getByRole('tab', { name: 'Automations' }).click()
    await page.getByRole('treeitem', { name: 'large' }).click()
    await page.locator('.vue-flow__node').first().waitFor()
    await new Promise(done => setTimeout(done, 1000))
    const box = await page.locator('.vue-flow__pane').boundingBox()
    // Records the time between successive frames until `ticking` is cancelled; a blocked page
    // shows up as a long gap.
    await page.evaluate(() => {
      window.frames = []
      let last = performance.now()
      const tick = now => {
        window.frames.push(now - last)
        last = now
        window.ticking = requestAnimationFrame(tick)
      }
      requestAnimationFrame(tick)
    })
    await page.mouse.move(box.x + 20, box.y + 8)
    await page.mouse.down()
    // Drags in 60 small steps, ending 295 px to the right and 177 px down. The pauses leave the
    // page time to draw in between.
    for (let n = 0; n < 60; n++) {
      await page.mouse.move(box.x + 20 + n * 5, box.y + 8 + n * 3)
      await new Promise(done => setTimeout(done, 12))
    }
    await page.mouse.up()
    // Turns the wheel 20 steps one way and then 20 steps back.
    for (let n = 0; n < 40; n++) {
      await page.mouse.wheel(0, n < 20 ? -60 : 60)
      await new Promise(done => setTimeout(done, 12))
    }
    const frames = await page.evaluate(() => {
      cancelAnimationFrame(window.ticking)
      // The first two gaps belong to the start of the recording and are dropped. Sorting makes the
      // last entry the slowest frame and lets the 95 % value be read by index.
      return window.frames.slice(2).toSorted((a, b) => a - b)
    })
    const ms = value => `${value.toFixed(1)} ms`
    return [
      [`a loop of ${TURNS} quick commands beside a shell's (aim: 2)`, `${median(ratios).toFixed(2)} times`],
      [
        `a frame while ${NODES} nodes are moved and zoomed, 95 % (aim: 17)`,
        ms(frames[Math.floor(frames.length * 0.95)]),
      ],
      ['the slowest of these', ms(frames.at(-1))],
    ]
  } finally {
    await app.quit()
    rmSync(folder, { recursive: true, force: true })
  }
}
