/*
 * These tests cover the life of the application: how the window, its host process and the backend
 * start, fail, restart and quit together. They act from outside, with signals, closed streams and
 * second starts, and observe the result through `window.sidecar` in the page and through exit
 * codes. `health` is the usual point of synchronisation, because its status and generation tell
 * which backend process is answering. The shared `app` is set by each test and cleaned up after
 * it.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { BackendHealthSnapshot } from '@shared/backend-health.ts'
import type { AppData } from '@shared/contract/workspace.ts'
import {
  connectPage,
  makeTestFolder,
  openApp,
  type OpenApp,
  startHost,
  trustOwnFolders,
} from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp | undefined
afterEach(async () => {
  // `app` is still undefined if opening failed. It is reset at the end so that such a failure in
  // the next test doesn't quit the previous application a second time.
  await app?.quit()
  if (app) await removeFolder(app.folder)
  app = undefined
})

const health = (opened: OpenApp) =>
  opened.page.evaluate(() => window.sidecar!.getHealth()) as Promise<BackendHealthSnapshot>

// Both forms must offer the same commands and errors, but `browserView` exists only in the
// isolated one.
test.each(['isolated', 'plain'])('opens the window with a ready backend in the %s form', async form => {
  app = await openApp({ env: { ORVO_WINDOW_FORM: form } })
  await expect.poll(() => health(app!).then(({ status }) => status)).toBe('ready')
  const answer = await app.page.evaluate(() => window.sidecar!.invoke('health_check'))
  expect(answer).toMatchObject({ ok: true })
  // The error is turned into a string within the page, which is why the expected text starts with
  // `Error: `.
  const failure = await app.page.evaluate(() => window.sidecar!.invoke('no_such_command').catch(String))
  expect(failure).toBe('Error: Unknown command: no_such_command')
  expect(await app.page.evaluate(() => 'browserView' in window.sidecar!)).toBe(form === 'isolated')
})

test('a killed backend is replaced, and the page is notified', async () => {
  app = await openApp()
  await expect.poll(() => health(app!).then(({ status }) => status)).toBe('ready')
  // The listener must be in place before the kill, because `restarting` is a short state that
  // polling could miss. The list is kept on `window`, where a later `evaluate` can read it.
  await app.page.evaluate(() => {
    const seen: string[] = []
    Object.assign(window, { seen })
    window.sidecar!.onHealth(({ status }) => seen.push(status))
  })
  process.kill(app.backendPid(), 'SIGKILL')
  // Generations count from 1, so the first replacement is number 2. The status alone could still
  // be the answer from before the kill.
  await expect.poll(() => health(app!)).toMatchObject({ status: 'ready', generation: 2 })
  expect(await app.page.evaluate(() => (window as unknown as { seen: string[] }).seen)).toContain(
    'restarting',
  )
})

test('Orvo goes on when the terminal is closed in which it was started', async () => {
  app = await openApp()
  // Closing the reading end makes the host's later writes to its error output fail, as they do
  // when a terminal is gone.
  app.host.stderr!.destroy()
  // The host logs each end of the backend. Node.js itself overlooks only the first line that can't be written.
  for (const generation of [1, 2, 3]) {
    // Waiting for the exact generation makes sure that `backendPid` gives the new process and not
    // the one just killed. Three kills lead from generation 1 to 4.
    await expect.poll(() => health(app!)).toMatchObject({ status: 'ready', generation })
    process.kill(app.backendPid(), 'SIGKILL')
  }
  await expect.poll(() => health(app!)).toMatchObject({ status: 'ready', generation: 4 })
})

test('a second start passes its link to the first instance, which opens it', async () => {
  const folder = makeTestFolder()
  app = await openApp({ folder })
  const { page } = app
  // The function runs in the page and can't see variables of the test, so the command and its
  // payload are passed as an argument.
  const invoke = <T>(command: string, payload?: unknown) =>
    page.evaluate(([name, given]) => window.sidecar!.invoke(name as string, given), [
      command,
      payload,
    ] as const) as Promise<T>
  await expect.poll(() => health(app!).then(({ status }) => status)).toBe('ready')
  const path = join(folder, 'home')
  const { projects } = await invoke<AppData>('add_project', { path })
  await page.reload()

  // The same folder makes this a second start of the running instance. It has to end with code 0
  // after handing over the link.
  const second = startHost(folder, [`orvo://project/${projects[0]!.id}`])
  expect(await new Promise(done => second.once('exit', done))).toBe(0)
  // The explorer's heading shows the active project space.
  await page.getByRole('heading', { name: 'home' }).waitFor()
})

test('starting Orvo while it is still quitting opens it again', async () => {
  app = await openApp()
  const { host, folder } = app
  await expect.poll(() => health(app!).then(({ status }) => status)).toBe('ready')
  // The host waits for a backend that doesn't respond, so it needs some time to end.
  process.kill(app.backendPid(), 'SIGSTOP')
  // The listener is added before the signal, so the exit can't be missed.
  const ended = new Promise(done => host.once('exit', done))
  host.kill('SIGTERM')
  const endpoint = join(folder, 'endpoint')
  // Without the old file, an `endpoint` that appears later can only be a new one, and the test
  // can't connect to the host that is ending.
  rmSync(endpoint)
  const second = startHost(folder)
  expect(await ended).toBe(0)
  // An exit code of null means that the second process is still running. It must not have handed
  // its start to the host that was quitting.
  expect(second.exitCode).toBeNull()

  // The file exists a moment before its content.
  await expect.poll(() => existsSync(endpoint) && readFileSync(endpoint, 'utf8')).toBeTruthy()
  const page = await connectPage(folder)
  await expect.poll(() => page.evaluate(() => window.sidecar!.getHealth())).toMatchObject({ status: 'ready' })
  const closed = new Promise(done => second.once('exit', done))
  // `void` drops the promise of `quit`, so `evaluate` doesn't wait for an answer from a page that
  // is about to disappear.
  await page.evaluate(() => void window.sidecar!.window.quit())
  expect(await closed).toBe(0)
})

test('closing asks once if programs are running, and not otherwise', async () => {
  app = await openApp()
  const { host, page, folder } = app
  const path = join(folder, 'home', 'shop')
  mkdirSync(path)
  // The script prints `up` as a sign that it has begun, and then sleeps long enough to be running
  // throughout the test.
  writeFileSync(join(path, 'package.json'), JSON.stringify({ scripts: { serve: 'echo up; sleep 600' } }))
  trustOwnFolders(folder)
  await expect.poll(() => health(app!).then(({ status }) => status)).toBe('ready')
  await page.evaluate(async path => {
    const { projects } = (await window.sidecar!.invoke('add_project', { path })) as AppData
    await window.sidecar!.invoke('scan_project', { projectId: projects[0]!.id })
  }, path)
  await page.reload()
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('treeitem', { name: 'serve' }).click()
  const pane = page.getByRole('region', { name: 'serve', exact: true })
  await pane.waitFor()
  await page.keyboard.press('Control+Enter')
  await page.getByRole('treeitem', { name: 'serve' }).getByRole('img', { name: 'Running' }).waitFor()
  // Npm itself misses a Ctrl+C that comes before its command has begun.
  await pane.getByText('up', { exact: true }).waitFor()

  const close = (way: 'close' | 'quit') => page.evaluate(way => void window.sidecar!.window[way](), way)
  const question = page.getByRole('dialog', { name: 'Close Orvo?' })
  await close('close')
  await question.getByText('serve · shop').waitFor()
  // A second request while the question is open must not add another dialog, even though it comes
  // by the other way.
  await close('quit')
  expect(await question.count()).toBe(1)
  // Escape declines, so the window and the script go on and the rest of the test can use them.
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })

  await page.keyboard.press('Control+.')
  await page
    .getByRole('treeitem', { name: 'serve' })
    .getByRole('img', { name: 'Running' })
    .waitFor({ state: 'detached' })
  // Now that no script is running, the same call has to end the host without an answer to any
  // question.
  const ended = new Promise(done => host.once('exit', done))
  await close('close')
  expect(await ended).toBe(0)
})
