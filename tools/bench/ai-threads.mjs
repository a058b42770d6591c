/*
 * Measures how fast the backend handles threads of an AI agent, with a scripted agent in place of
 * a real one. `startBackend` runs the program and exchanges lines of JSON with it, and `measure`
 * uses it for a flood of updates, the loading of a long thread and small patches. In between, the
 * backend is stopped, because `lengthen` writes straight into its database. The result is a list
 * of pairs, a description and a formatted figure.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import Sqlite from 'better-sqlite3'
import { root } from '../root.mjs'

export const title = 'AI threads'
export const TURNS = 2000
/**
 * Small values keep two decimals: 3.456 becomes `3.46 ms`, and 123.4 becomes `123 ms`.
 */
const ms = value => `${value.toFixed(value < 10 ? 2 : 0)} ms`

export function startBackend(folder, env = {}) {
  // The given `env` comes last, so a caller can override the folder, the agent or its pace.
  const child = spawn(join(root, 'target', 'debug', 'velmora-sidecar'), [], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: {
      ...process.env,
      ORVO_DATA: folder,
      ORVO_SCRIPTED_AGENT: join(root, 'tests', 'support', 'scripted-agent.mjs'),
      ORVO_SCRIPTED_STEP_MS: '0',
      ...env,
    },
  })
  // Answers may arrive in any order, so each request leaves a handler under its id. Frames with an
  // event go to the listeners instead.
  const waiting = new Map()
  const listeners = new Set()
  let lastId = 0
  createInterface({ input: child.stdout }).on('line', line => {
    const frame = JSON.parse(line)
    if (frame.event) for (const listener of listeners) listener(frame)
    else waiting.get(frame.id)?.(frame)
  })
  return {
    listeners,
    invoke: (name, payload) =>
      new Promise((done, reject) => {
        const id = String(++lastId)
        waiting.set(id, ({ result, error }) => (error ? reject(new Error(error)) : done(result)))
        child.stdin.write(`${JSON.stringify({ id, kind: 'invoke', name, payload })}\n`)
      }),
    // Closing the input asks the process to end. The exit listener is added first, and the promise
    // waits for the actual exit.
    end: () =>
      new Promise(done => {
        child.once('exit', done)
        child.stdin.end()
      }),
  }
}
async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function measureFlood(backend, threadId) {
  const times = []
  let ended
  const end = new Promise(done => (ended = done))
  const listener = ({ event, payload }) => {
    if (event === 'ai-session-view:patch') times.push(performance.now())
    if (event === 'ai-session:event' && payload.event.kind === 'done') ended()
  }
  backend.listeners.add(listener)
  // The listener is already in place here, so no patch or `done` event of the prompt can be
  // missed.
  await backend.invoke('start_ai_session_runtime', { threadId })
  const start = performance.now()
  await backend.invoke('send_ai_session_prompt', { threadId, request: { prompt: 'flood 20000' } })
  let slowest = 0
  let isOver = false
  void end.then(() => (isOver = true))
  // Health checks follow one another until the agent is done, and the slowest shows how long the
  // flood holds up other requests. `isOver` can change while a check is awaited.
  while (!isOver) slowest = Math.max(slowest, await timed(() => backend.invoke('health_check', null)))
  backend.listeners.delete(listener)
  // `slice(1)` shifts the list by one, so `times[i]` is the predecessor. Times of 0, 50 and 110
  // give gaps of 50 and 60, and the middle index after sorting, 2 >> 1 = 1, picks 60.
  const gaps = times.slice(1).map((time, i) => time - times[i])
  return {
    ms: performance.now() - start,
    patches: times.length,
    slowest,
    gap: gaps.toSorted((a, b) => a - b)[gaps.length >> 1],
  }
}

/** Fills a thread with copies of its first turns. Without an id it must be the only thread. */
export function lengthen(folder, threadId) {
  // This opens the file beside the backend, so the backend should have ended before.
  const sql = new Sqlite(join(folder, 'orvo.db'))
  threadId ??= sql.prepare('SELECT id FROM ai_thread').pluck().get()
  const bodies = sql.prepare('SELECT body FROM ai_turn WHERE thread = ? ORDER BY n').pluck().all(threadId)
  const insert = sql.prepare('INSERT OR REPLACE INTO ai_turn (thread, n, body) VALUES (?, ?, ?)')
  // One transaction spares a commit for each of the 2000 rows, and a failure leaves the thread as
  // it was.
  sql.transaction(() => {
    for (let n = 0; n < TURNS; n++) {
      // The first two turns alternate: 0, 2, 4 copy the first and 1, 3, 5 the second. Each copy
      // gets its own id, because turns are addressed by it.
      const turn = JSON.parse(bodies[n % 2])
      insert.run(threadId, n, JSON.stringify({ ...turn, id: `msg-${n}` }))
    }
  })()
  sql.close()
}

async function measurePatches(backend, threadId) {
  const { turns } = await backend.invoke('get_ai_session_view', { threadId })
  const turnId = turns.at(-1).id
  const react = active => backend.invoke('react_to_message_turn', { threadId, turnId, emoji: '+1', active })
  // These 50 calls aren't timed and let the backend settle first. The reaction is set at even and
  // removed at odd numbers, so each call changes something and both loops end without it.
  for (let i = 0; i < 50; i++) await react(i % 2 === 0)
  return (
    (await timed(async () => {
      for (let i = 0; i < 1000; i++) await react(i % 2 === 0)
    })) / 1000
  )
}

export async function measure() {
  const figures = []
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const data = join(folder, 'data')
  let backend = startBackend(data)
  const open = async threadId => {
    const spec = { agentId: 'scripted', cwd: folder, threadId, label: 'Bench', permissionMode: 'fullAccess' }
    await backend.invoke('ensure_ai_session_view', { spec })
    await backend.invoke('set_ai_session_interest', { threadIds: [threadId], resyncThreadIds: [] })
  }
  const edit = async threadId => {
    // The promise is created before the prompt is sent. It accepts the `done` event of any thread,
    // so edits have to run one after another.
    const done = new Promise(resolveDone =>
      backend.listeners.add(({ event, payload }) => {
        if (event === 'ai-session:event' && payload.event.kind === 'done') resolveDone()
      }),
    )
    await backend.invoke('send_ai_session_prompt', { threadId, request: { prompt: 'edit NOTES.md a line' } })
    await done
  }
  try {
    await open('flood')
    const flood = await measureFlood(backend, 'flood')
    figures.push(
      ['20,000 updates of an agent until all are read', ms(flood.ms)],
      ['  patches, and the time between two (at least 50 ms)', `${flood.patches}, ${ms(flood.gap)}`],
      ['  slowest health check meanwhile (at most 50 ms)', ms(flood.slowest)],
    )
    // Both threads get the same start, and only `long` is extended afterwards, so the later
    // comparison differs in length alone.
    for (const id of ['short', 'long']) {
      await open(id)
      await edit(id)
    }
    await backend.end()
    lengthen(data, 'long')
    backend = startBackend(data)
    // This request absorbs the start of the new process, so the cold figure covers the loading of
    // the thread and not the launch.
    await backend.invoke('list_ai_thread_summaries', null)
    const cold = await timed(() => backend.invoke('get_ai_session_view', { threadId: 'long' }))
    const warm = await timed(() => backend.invoke('get_ai_session_view', { threadId: 'long' }))
    figures.push([`A thread of ${TURNS} turns (at most 100 ms)`, `${ms(cold)} from disk, ${ms(warm)} again`])
    await backend.invoke('set_ai_session_interest', { threadIds: ['long', 'short'], resyncThreadIds: [] })
    const short = await measurePatches(backend, 'short')
    const long = await measurePatches(backend, 'long')
    // A ratio near 1 means that the cost of a patch doesn't grow with the thread. With 1.2 ms
    // against 1 ms, it prints `1.20 × 1.00 ms`.
    figures.push([
      'A patch to it against one to a short thread',
      `${(long / short).toFixed(2)} × ${ms(short)}`,
    ])
    return figures
  } finally {
    // `backend` holds the process started last, also after the restart. It must end before its
    // folder is removed.
    await backend.end()
    rmSync(folder, { recursive: true, force: true })
  }
}
