/*
 * Looks for things that pile up while an app is used for long. One app plays many rounds, in which
 * panes of many kinds are opened, some of them used, and closed again. Figures on memory, nodes,
 * listeners, files and processes are read once after an early round and once after the last, and
 * the result sets both side by side. Since a round closes the tabs it opened, the two readings
 * should be close, and growth points to something that was kept.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { makeProfile } from '../make-profile.mjs'
import { buildMeasuredApp, childrenOf, openMeasuredApp, pause, readProcess } from '../measured-app.mjs'

export const title = 'A long day: every kind of pane opened, used and closed'
/**
 * The environment can shorten the run. The early reading then moves with it: 500 rounds give round
 * 50, and 60 rounds give round 30.
 */
const ROUNDS = Number(process.env.BENCH_ROUNDS ?? 500)
const SETTLED = Math.min(50, ROUNDS / 2)

/**
 * Runs in the page. It takes a single array because evaluate passes only one argument to the
 * function.
 */
async function playRound([round, web]) {
  const { store, sidecar } = window
  const rest = time => new Promise(done => setTimeout(done, time))
  const { projects, automations } = store.state.data
  // The profile must hold at least four projects, and the fourth needs a script group whose first
  // three scripts exist, since the rounds go through them in turn.
  const { id: projectId, name: label, path: cwd, scriptGroups } = projects[3]
  const git = { projectId, cwd, label }
  // Shells, threads and browsers get ids with the round's number, so a round opens new ones
  // instead of finding those of an earlier round.
  const bindings = [
    { kind: 'script', scriptId: scriptGroups[0].scripts[round % 3].id },
    { kind: 'shell', scope: 'project', groupId: null, instanceId: `round-${round}`, ...git },
    {
      kind: 'ai',
      provider: 'scripted',
      target: 'local',
      projectRootPath: cwd,
      threadId: `round-${round}`,
      cwd,
      label,
    },
    { kind: 'gitCommit', ...git },
    { kind: 'gitCommitGraph', branchMode: 'auto', branchRefs: [], ...git },
    { kind: 'gitFileHistory', path: 'package.json', ...git },
    { kind: 'gitBlame', path: 'package.json', rev: null, ...git },
    { kind: 'gitRefDiff', baseRef: 'HEAD~1', headRef: 'HEAD', mergeBase: false, path: null, ...git },
    { kind: 'browser', browserId: `round-${round}`, url: web },
    { kind: 'libraryContent', projectId, filter: { type: 'screenshot' }, label },
    { kind: 'taskBoard', projectId: projects[0].id, label },
    { kind: 'task', projectId: projects[0].id, taskId: 'task-0', draftId: null, label },
    { kind: 'automation', automationId: automations[0].id, projectId: automations[0].projectId, label },
  ]
  for (const binding of bindings) {
    // The new tab is found by comparison: it is the one whose id wasn't there before the pane was
    // opened.
    const before = new Set(store.state.tabs.map(({ id }) => id))
    await store.openPane({ binding, placement: { mode: 'newTab' } })
    await rest(60)
    const tab = store.state.tabs.find(({ id }) => !before.has(id))
    // Without a new tab there is nothing to use or to close.
    if (!tab) continue
    if (binding.kind === 'script') await store.runScript(tab.root.id)
    if (binding.kind === 'ai') {
      await store.sendAiPrompt(`ai:${binding.threadId}`, 'say all is well here')
      await rest(200)
    }
    await store.closeTab(tab.id)
    // Removes the thread's history entry too, so the list of past threads doesn't grow with the
    // rounds. A failure is ignored, as it must not end a long run.
    if (binding.kind === 'ai')
      await sidecar.invoke('delete_ai_session_history_entry', { threadId: binding.threadId }).catch(() => {})
  }
}

async function readFigures({ page, devTools, read, host, backend }) {
  // Waits until the shells have ended, a minute after their panes were closed.
  await pause(70_000)
  // Objects that merely wait for collection would look like growth, so garbage is collected before
  // the counters are read.
  for (let n = 0; n < 3; n++) await devTools.send('HeapProfiler.collectGarbage')
  const { nodes, jsEventListeners } = await devTools.send('Memory.getDOMCounters')
  // Process information belongs to the browser as a whole, so it needs a session of its own. It is
  // detached again so that the reading leaves nothing behind for the next one.
  const browser = await page.context().browser().newBrowserCDPSession()
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  await browser.detach()
  const [ofHost, ofBackend] = [readProcess(host.pid), readProcess(backend)]
  return {
    'heap of the page, MB': (await read('JSHeapUsedSize')) / 1e6,
    'nodes of the page': nodes,
    'listeners of the page': jsEventListeners,
    'memory of the backend, MB': ofBackend.memory,
    'open files of host and backend': ofHost.files + ofBackend.files,
    'processes of the backend': childrenOf(backend).length,
    'processes of the browser': processInfo.length,
    'known terminals': await page.evaluate(
      async () => (await window.sidecar.invoke('list_pane_statuses')).length,
    ),
  }
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const server = createServer((_, response) => response.end('A page'))
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise(done => server.listen(0, '127.0.0.1', done))
  const web = `http://127.0.0.1:${server.address().port}/`
  try {
    await Promise.all([makeProfile(folder, 1), buildMeasuredApp()])
    const app = await openMeasuredApp(folder)
    let settled
    for (let round = 1; round <= ROUNDS; round++) {
      await app.page.evaluate(playRound, [round, web])
      if (round % 50 === 0) console.log(`  ${round} rounds`)
      // Both readings come from the same running app. Each includes the wait of 70 seconds, so a
      // run takes well over two minutes besides its rounds.
      if (round === SETTLED) settled = await readFigures(app)
    }
    const end = await readFigures(app)
    await app.quit()
    // The early value is looked up by its label. That works because readFigures builds both
    // readings with the same labels.
    return Object.entries(end).map(([what, now]) => [
      `${what}, after ${SETTLED} and after ${ROUNDS} rounds`,
      `${settled[what].toFixed(0)}, ${now.toFixed(0)}`,
    ])
  } finally {
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
