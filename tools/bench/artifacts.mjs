/*
 * Measures how long a document written in one pane of an artifact takes to reach a second pane
 * that shows the same artifact. The scripted agent creates the artifact, which is then opened from
 * the library list and from the project's web pages. `follow` writes marks in the first view and
 * reads their arrival times in the second, once with few documents and once beside many.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../root.mjs'
import { median, openApp } from './start.mjs'

export const title = 'Artifacts'

/**
 * The page notes when it first sees a document; `??=` keeps that time when later updates deliver
 * the same document again. Adding `timeOrigin` turns the times into clock time, which can be
 * compared between two pages.
 */
const PAGE = `<!doctype html><title>Bench</title><script type="module">
import { collection } from '/_orvo/data.js'
window.seen = {}
collection('marks').subscribe(docs => {
  for (const { id } of docs) seen[id] ??= performance.timeOrigin + performance.now()
})
</script>`
const DOCS = 1000

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  const app = await openApp(folder, 0, {
    ORVO_SCRIPTED_AGENT: join(root, 'tests', 'support', 'scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '0',
  })
  const { page } = app
  const files = [{ path: 'index.html', content: PAGE }]
  // The prompt makes the agent create the artifact, and the loop asks the library until it is
  // listed, as its id is needed for the second view.
  const id = await page.evaluate(
    async ([cwd, prompt]) => {
      const { invoke } = window.sidecar
      await invoke('trust_git_repository', { cwd: cwd })
      await invoke('add_project', { path: cwd })
      const threadId = crypto.randomUUID()
      await invoke('ensure_ai_session_view', {
        spec: { agentId: 'scripted', label: 'Bench', threadId, cwd },
      })
      await invoke('send_ai_session_prompt', { threadId, request: { prompt } })
      for (;;) {
        const [made] = await invoke('list_library_artifacts', { scope: { kind: 'all' } })
        if (made) return made.id
        await new Promise(done => setTimeout(done, 50))
      }
    },
    [project, `use artifact_create ${JSON.stringify({ title: 'Bench', files })}`],
  )
  await page.reload()
  await page.getByRole('tab', { name: 'Library' }).click()
  await page.getByRole('treeitem', { name: 'Open Bench' }).click()
  const pane = page.getByRole('region', { name: 'Bench', exact: true })
  await pane.getByLabel('Page of the artifact').waitFor()
  const first = `artifact:${await pane.getAttribute('data-pane-id')}`
  await page.getByRole('treeitem', { name: 'Open project web pages' }).click()
  const library = page.getByRole('region', { name: 'Web pages · project' })
  await library.getByLabel('Page of the artifact').waitFor()
  const second = `artifact:library:${await library.getAttribute('data-pane-id')}:${id}`
  // Evaluates an expression inside the page of a view and returns its value.
  const run = (view, expression) =>
    page.evaluate(
      async ([browserId, text]) =>
        (await window.sidecar.browserView.act(browserId, { type: 'evaluate', expression: text })).value,
      [view, expression],
    )

  // A pane can be visible before its module script has run. `seen` becomes an object at the start
  // of that script.
  for (const view of [first, second])
    while ((await run(view, 'typeof seen')) !== 'object') await new Promise(done => setTimeout(done, 50))

  // The prefix keeps the marks of the two runs apart, since a mark seen before would keep its old
  // time. The first of the 30 times is dropped from the median.
  async function follow(prefix) {
    const times = []
    for (let n = 0; n < 30; n++) {
      const mark = `${prefix}${n}`
      // The start is taken inside the page just before writing, so the way there through `run` is
      // not counted.
      const at = await run(
        first,
        `(async () => {
          const at = performance.timeOrigin + performance.now()
          await orvo.collection('marks').set('${mark}', { n: ${n} })
          return at
        })()`,
      )
      let seen
      // Asking every 5 ms does not blur the result, because the page itself recorded the time.
      while (!(seen = await run(second, `seen['${mark}']`))) await new Promise(done => setTimeout(done, 5))
      times.push(seen - at)
    }
    return `${median(times.slice(1)).toFixed(1)} ms`
  }
  const few = await follow('few')
  // These documents stay in the collection while the second series runs.
  await run(
    first,
    `orvo.batch(Array.from({ length: ${DOCS} }, (_, n) => ({ op: 'set', collection: 'marks', data: { n } })))`,
  )
  const many = await follow('many')
  await app.quit()
  rmSync(folder, { recursive: true, force: true })
  return [
    ['a change reaches the other pane (aim: under 50 ms)', few],
    [`the same beside ${DOCS} documents`, many],
  ]
}
