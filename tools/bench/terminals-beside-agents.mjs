/*
 * Measures how long clicks take while ten terminals print and four scripted agents write at the
 * same time. It reuses the layout, load and click timing of the terminal benchmark and adds the
 * agents through the `begin` callback of `measureClicks`. The agents thus start only after the
 * terminals are running, and the clicks only after the agents have had time to start.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../root.mjs'
import { addOwnProject, median, openApp } from './start.mjs'
import {
  beside,
  busyTerminals,
  leaf,
  measureClicks,
  MEGABYTE,
  MIXED,
  share,
  showTabs,
  tab,
} from './terminal.mjs'

export const title = 'Terminals beside AI threads'

const THREADS = ['one', 'two', 'three', 'four']

/** Lets each agent write 2 KB per second, as fast as real models, and waits until all have started. */
async function write(page, cwd) {
  await page.evaluate(
    async ([threads, cwd]) => {
      const { invoke } = window.sidecar
      for (const threadId of threads) {
        const spec = { agentId: 'scripted', cwd, threadId, label: threadId, permissionMode: 'fullAccess' }
        // Awaited, so that the session exists before its prompt is sent. The prompt isn't awaited,
        // so the four agents write side by side.
        await invoke('ensure_ai_session_view', { spec })
        void invoke('send_ai_session_prompt', { threadId, request: { prompt: 'prose 300 40' } })
      }
    },
    [THREADS, cwd],
  )
  await page.waitForTimeout(5000)
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const cwd = join(folder, 'shop')
  mkdirSync(cwd)
  writeFileSync(join(cwd, 'big'), MEGABYTE)
  // Must be set before `openApp`, because a process gets its environment when it is started.
  process.env.ORVO_SCRIPTED_AGENT = join(root, 'tests', 'support', 'scripted-agent.mjs')
  process.env.ORVO_SCRIPTED_STEP_MS = '0'
  const app = await openApp(folder)
  const { page } = app
  try {
    await addOwnProject(page, cwd)
    const threads = THREADS.map(threadId =>
      leaf(threadId, {
        kind: 'ai',
        provider: 'scripted',
        cwd,
        label: threadId,
        target: 'local',
        projectRootPath: cwd,
        threadId,
      }),
    )
    const terminals = busyTerminals(cwd, 'mixed', MIXED)
    // Each group gets one half of the window: the threads as a grid of two by two, the ten
    // terminals in finer splits.
    const halves = { first: beside(threads), second: beside(terminals) }
    await showTabs(page, [
      tab('all', { kind: 'split', id: 'halves', direction: 'horizontal', ratio: 0.5, ...halves }),
    ])
    const times = await measureClicks(page, terminals, () => write(page, cwd))
    return [
      [
        'a click beside ten busy terminals and four agents, 95 % (aim: 100 ms)',
        `${share(times, 0.95).toFixed(0)} ms, median ${median(times).toFixed(0)} ms`,
      ],
    ]
  } finally {
    await app.quit()
    rmSync(folder, { recursive: true, force: true })
  }
}
