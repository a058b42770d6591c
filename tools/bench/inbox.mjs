/*
 * Measures how the inbox copes with a thousand threads that wait for an answer, in a measured app
 * with a temporary home. All measurements share one app and one store, so their order matters. The
 * work caused by writing agents is read while the inbox is closed, then the inbox is opened and
 * closed in turn, and at last it stays open for the steps and the arrivals. The threads come from
 * made-up summaries that are handed straight to the store in the page.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildMeasuredApp, openMeasuredApp, pause } from '../measured-app.mjs'
import { addOwnProject } from './start.mjs'

export const title = 'Inbox'

const ITEMS = 1_000
const PROJECTS = 10
const ms = value => `${value.toFixed(value < 10 ? 1 : 0)} ms`
/**
 * Sorts a copy, so the caller's list keeps the order of measurement, which the first opening
 * relies on. With an even count this takes the upper of the two middle values: six values give
 * index 3.
 */
const median = values => values.toSorted((a, b) => a - b)[values.length >> 1]

/** Simulates the backend's events for threads that ask a question. */
function tellThreads(count, projects) {
  // This function is sent to the page as source text, so it can use only its arguments and the
  // page's globals, not the constants of this module.
  const { store } = window
  const updatedAt = new Date().toISOString()
  for (let i = 0; i < count; i++) {
    // Threads are dealt out in turn. With 10 projects, t0, t10 and t20 belong to the first one,
    // and 1,000 threads make 100 for each.
    const cwd = projects[i % projects.length]
    store.handleAiThreadSummaryChanged({
      summary: {
        threadId: `t${i}`,
        title: `Thread number ${i} that wants to know something`,
        provider: 'scripted',
        cwd,
        projectRootPath: cwd,
        purpose: 'default',
        archived: false,
        unreadBadge: null,
        agentNotification: null,
        lastTurnId: null,
        activity: 'needsAttention',
        busy: false,
        snippet: '',
        links: [],
        fileChanges: null,
        subagents: { total: 0, running: 0, needsYou: 0 },
        background: { running: 0 },
        backgroundTop: [],
        grid: [],
        tools: [],
        updatedAt,
        createdAt: updatedAt,
        pending: [
          {
            kind: 'question',
            requestId: `q${i}`,
            key: JSON.stringify(['question', `q${i}`]),
            title: '',
            preview: '',
          },
        ],
      },
    })
  }
}
/** Time from an action until its result is rendered. */
const timeOf = (page, act) =>
  page.evaluate(`(async () => {
    const start = performance.now()
    await (${act.toString()})()
    await new Promise(requestAnimationFrame)
    await new Promise(done => setTimeout(done))
    return performance.now() - start
  })()`)

export async function measure() {
  await buildMeasuredApp()
  const home = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const projects = Array.from({ length: PROJECTS }, (_, i) => join(home, `project-${i}`))
  const app = await openMeasuredApp(home)
  const { page } = app
  try {
    for (const path of projects) {
      mkdirSync(path)
      await addOwnProject(page, path)
    }
    await page.evaluate(() => window.store.refreshFromBackend())
    await pause(1500)

    /** Simulates ten writing agents, which send a summary with every sentence. */
    const write = () =>
      page.evaluate(async () => {
        const { store } = window
        for (let i = 0; i < 2000; i++) {
          // Starts from the summary that the store holds, so the pending question and the project
          // stay as they are and only the snippet and the busy flag change.
          const held = store.state.aiThreadSummaries[`t${i % 10}`]
          store.handleAiThreadSummaryChanged({ summary: { ...held, snippet: `Sentence ${i}`, busy: true } })
          // Yields after every 20 events, so the 2,000 sentences arrive in 100 batches and the
          // page can update in between, as it could with real events.
          if (i % 20 === 19) await new Promise(done => setTimeout(done))
        }
      })
    await page.evaluate(`(${tellThreads.toString()})(${ITEMS}, ${JSON.stringify(projects)})`)
    await pause(1500)
    // The pause before this keeps the work for the thousand new threads out of the difference. The
    // counter is in seconds, hence the factor 1000 below.
    const before = await app.read('TaskDuration')
    await write()
    const busy = ((await app.read('TaskDuration')) - before) * 1000

    const openings = []
    for (let i = 0; i < 7; i++) {
      // The action's source is pasted into the script that timeOf builds, so it can't refer to
      // variables from here.
      openings.push(await timeOf(page, () => window.store.setInboxOpen(true)))
      await pause(700)
      await page.evaluate(() => window.store.setInboxOpen(false))
      await pause(300)
    }
    await page.evaluate(() => window.store.setInboxOpen(true))
    await pause(1000)
    const steps = []
    for (let i = 0; i < 40; i++) {
      steps.push(
        await timeOf(page, () => {
          const event = { key: 'j', code: 'KeyJ', bubbles: true, cancelable: true }
          document.activeElement.dispatchEvent(new KeyboardEvent('keydown', event))
        }),
      )
      // Steps come in quick runs: the pause is 300 ms after steps 0, 10, 20 and 30, and 20 ms
      // after the others.
      await pause(i % 10 ? 20 : 300)
    }
    const arrivals = []
    for (let i = 0; i < 10; i++) {
      arrivals.push(
        await page.evaluate(async n => {
          const { store } = window
          const counted = store.inboxCounts.value.needsYou
          // Copies a waiting thread under a new id, so its pending question comes along. This
          // needs more than 500 items, as t500 must exist.
          const summary = { ...store.state.aiThreadSummaries.t500, threadId: `new${n}`, title: `News ${n}` }
          const start = performance.now()
          store.handleAiThreadSummaryChanged({ summary })
          // A change of the count ends the wait. If none comes, the loop gives up after 5 seconds,
          // so a lost arrival shows as about 5,000 ms instead of hanging the run.
          while (store.inboxCounts.value.needsYou === counted && performance.now() - start < 5000)
            await new Promise(requestAnimationFrame)
          return performance.now() - start
        }, i),
      )
      await pause(100)
    }
    return [
      [`opening with ${ITEMS} items, first time (150 ms)`, ms(openings[0])],
      ['opening again', ms(median(openings.slice(1)))],
      [
        'one step with J (a frame: 16.7 ms), median and longest',
        `${ms(median(steps))}, ${ms(Math.max(...steps))}`,
      ],
      ['from the news of an item until it shows (100 ms)', ms(median(arrivals))],
      ['2,000 sentences of ten agents, inbox closed', `${ms(busy)} of work`],
    ]
  } finally {
    // The app has to end before its home folder is removed.
    await app.quit()
    rmSync(home, { recursive: true, force: true })
  }
}
