// Uses Orvo in its window like a person; each step describes what works. Run with `walk.mjs LAB try.sh`.
import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { chromium } from 'playwright-core'

const [lab, script] = process.argv.slice(2)
const PORT = 8765
const project = join(lab, 'shop')
/**
 * Wine shows the Linux root as drive Z:, so `/tmp/lab/shop` becomes `Z:\tmp\lab\shop`.
 */
const toWindows = path => `Z:${path.replaceAll('/', '\\')}`
const git = (...args) => execFileSync('git', args, { cwd: project, encoding: 'utf8' }).trim()
const pause = ms => new Promise(done => setTimeout(done, ms))
/**
 * Asks again 200 ms after each answer until it is true. A promise that rejects counts as "not
 * yet", but a check that throws directly ends the wait with its own error.
 */
async function until(is, what, limitMs = 180_000) {
  for (const end = Date.now() + limitMs; Date.now() < end; await pause(200))
    if (await Promise.resolve(is()).catch(() => false)) return
  throw new Error(`${what} after ${limitMs / 1000} s`)
}
/**
 * Tries to listen on the port itself. The answer comes only after the trial server has closed, so
 * the check doesn't occupy the port.
 */
const isFree = port =>
  new Promise(done => {
    const server = createServer().once('error', () => done(false))
    server.listen(port, '127.0.0.1', () => server.close(() => done(true)))
  })

// Remains of an earlier run would change what the steps find, such as projects that are already
// known.
for (const folder of [project, join(lab, 'profile')]) rmSync(folder, { recursive: true, force: true })
mkdirSync(project)
/**
 * The output of `sum`, 2, doesn't occur in its command, so seeing it proves that the script ran.
 */
const scripts = {
  sum: 'node -p "1 + 1"',
  serve: `node -e "require('http').createServer().listen(${PORT}, '127.0.0.1', () => console.log('serving'))"`,
}
writeFileSync(join(project, 'package.json'), JSON.stringify({ name: 'shop', scripts }))
writeFileSync(join(project, 'price.txt'), 'apples 1\n')
git('init', '-q', '-b', 'main')
git('add', '.')
git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', 'commit', '-qm', 'First prices')
// An agent as installed by npm, in a path with a space.
mkdirSync(join(lab, 'my agents'), { recursive: true })
const agent = toWindows(join(lab, 'app', 'tests', 'support', 'scripted-agent.mjs'))
writeFileSync(join(lab, 'my agents', 'scripted.cmd'), `@node "${agent}" %*\r\n`)

let host
let page
let projectId
/**
 * Starts Orvo and connects to its window. Also used after quitting, so it replaces `host` and
 * `page`.
 */
async function open() {
  // An address left by the window before would end the wait below at once, and lead to a browser
  // that is gone.
  rmSync(join(lab, 'endpoint'), { force: true })
  const env = {
    ...process.env,
    ORVO_SCRIPTED_AGENT: toWindows(join(lab, 'my agents', 'scripted.cmd')),
    ORVO_SCRIPTED_STEP_MS: '20',
  }
  host = spawn(script, ['start'], { stdio: 'inherit', env })
  const endpoint = join(lab, 'endpoint')
  // The file can exist before its text is written, so an empty one doesn't count.
  await until(() => existsSync(endpoint) && readFileSync(endpoint, 'utf8'), 'The window is not there')
  const browser = await chromium.connectOverCDP(readFileSync(endpoint, 'utf8'))
  page = browser.contexts()[0].pages()[0]
  page.setDefaultTimeout(180_000)
}
/** Returns what Orvo says that ends with it. */
async function quit() {
  // Listens before the keys are pressed, as the exit could otherwise be missed.
  const ended = new Promise(done => host.once('exit', done))
  await page.keyboard.press('Control+q')
  // Orvo asks before it ends running programs.
  const sure = page.getByRole('button', { name: 'End and close' })
  // If nothing runs, there is no question. The wait then ends after a minute, and `asked` stays
  // empty.
  await sure.waitFor({ timeout: 60_000 }).catch(() => {})
  const asked = (await page.getByRole('dialog').allTextContents()).join()
  if (asked) await sure.click()
  // If Orvo doesn't end within three minutes, the race gives 'nothing', which fails like a wrong
  // exit code.
  const code = await Promise.race([ended, pause(180_000).then(() => 'nothing')])
  if (code !== 0) throw new Error(`Quitting gave ${code}`)
  return asked
}
/**
 * Calls a command of the backend through the page, for steps that can't be done, or needn't be
 * tested, by clicking.
 */
const invoke = (name, payload) =>
  page.evaluate(([command, given]) => window.sidecar.invoke(command, given), [name, payload])
const pane = name => page.getByRole('region', { name, exact: true })
/**
 * The terminal draws blanks as no-break spaces and may pad its rows. Both are evened out, so that
 * steps can compare with plain text.
 */
async function read(name) {
  const rows = await pane(name).locator('.xterm-rows > div').allTextContents()
  return rows.map(row => row.replaceAll('\u00a0', ' ').trimEnd()).join('\n')
}
const shows = (name, text) =>
  until(async () => (await read(name)).includes(text), `${name} shows no "${text}"`)
/**
 * Waits at the end until the list of results is gone, because keys pressed earlier would still go
 * to the search.
 */
async function find(name) {
  await page.keyboard.press('Control+k')
  const search = page.getByRole('combobox', { name: 'Search' })
  await search.fill(name)
  const command = page.getByRole('option', { name }).first()
  await command.click()
  await command.waitFor({ state: 'detached' })
}

/**
 * The steps run in this order and build on each other: the first sets `page` and `projectId`, and
 * later ones use terminals and files that earlier ones have left.
 */
const steps = {
  async 'the window opens, and takes a project'() {
    await open()
    await page.getByRole('button', { name: /^Skip, / }).click()
    // Wine has no dialog for choosing a folder.
    const { projects } = await invoke('add_project', { path: toWindows(project) })
    projectId = projects[0].id
    await invoke('scan_project', { projectId })
    await page.reload()
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.getByRole('treeitem', { name: 'sum' }).waitFor()
  },
  async 'a script with quotes runs'() {
    await page.getByRole('treeitem', { name: 'sum' }).click()
    await page.keyboard.press('Control+Enter')
    await page.getByRole('button', { name: 'Trust', exact: true }).click()
    // The line break before the 2 demands a row that begins with it, so a 2 elsewhere in a row
    // doesn't pass.
    await shows('sum', '\n2')
  },
  async 'a server is stopped, and leaves its port'() {
    await page.getByRole('treeitem', { name: 'serve' }).click()
    await page.keyboard.press('Control+Enter')
    // The command itself contains the word too, but not at the start of a row.
    await shows('serve', '\nserving')
    await page.keyboard.press('Control+.')
    await until(() => isFree(PORT), 'The port is taken')
  },
  async 'a shell takes commands'() {
    await find('New terminal')
    // Keys go to whatever has the focus, so typing has to wait for the terminal.
    await page.getByLabel('Terminal input').and(page.locator(':focus')).waitFor({ state: 'attached' })
    await page.keyboard.type('echo %CD%')
    await page.keyboard.press('Enter')
    await shows('shop', `\n${toWindows(project)}`)
    if (await page.getByRole('radiogroup', { name: 'Terminal view' }).count())
      throw new Error('It offers blocks, which need other shells')
  },
  async 'a command replaces what was typed in a shell'() {
    // Typed without Enter, so that it stands at the prompt when the next command arrives.
    await page.keyboard.type('rubbish')
    await shows('shop', 'rubbish')
    const states = await invoke('list_terminal_pane_states', null)
    const { paneId, size } = states.find(({ accessKind }) => accessKind === 'shell')
    const view = { paneId, viewId: 'lab' }
    await invoke('terminal_attach', { ...view, ...size, binding: null })
    // Sends Ctrl+E, Ctrl+U, the command and Enter. If the typed word stayed, the shell would get
    // `rubbishecho new`, and no row would begin with "new".
    await invoke('write_terminal_input', { ...view, data: '\x05\x15echo new\r' })
    await shows('shop', '\nnew')
    await invoke('detach_terminal_view', { viewId: 'lab' })
  },
  async 'a change shows, and is committed'() {
    await page.keyboard.press('Control+Shift+G')
    await page.getByText('No changes').waitFor()
    // Written only after the view has said that there are no changes, so the change has to appear
    // without a reload.
    writeFileSync(join(project, 'price.txt'), 'apples 2\n')
    await page.getByText('apples 2').waitFor()
    await page.getByRole('textbox', { name: 'Commit message' }).fill('Dearer apples')
    await page.keyboard.press('Control+Enter')
    // Asks git itself, so the step doesn't depend on what the window claims.
    await until(() => git('log', '-1', '--format=%s') === 'Dearer apples', 'No commit')
  },
  // Windows doesn't delete a folder in which a process is working, so the agent that was started
  // there has to end or leave first.
  async 'an agent works in a worktree, which is deleted under it'() {
    const cwd = toWindows(project)
    const request = { cwd, threadId: null, nameHint: 'Sale', parentDir: null }
    const { path } = await invoke('create_git_worktree', request)
    const spec = { agentId: 'scripted', label: 'Sale', cwd: path, threadId: 'lab' }
    await invoke('ensure_ai_session_view', { spec })
    await invoke('start_ai_session_runtime', { threadId: 'lab' })
    const left = await invoke('delete_git_worktree', { projectCwd: cwd, worktreePath: path })
    if (left.worktrees.length || existsSync(path.slice(2).replaceAll('\\', '/')))
      throw new Error(`${path} is still there`)
  },
  async 'a finished task is merged, and its worktree goes although an agent is open there'() {
    const draft = { title: 'Pears', body: '', status: 'backlog', size: 'm', parentId: null, attachments: [] }
    const { id: taskId } = await invoke('create_task', { projectId, draft })
    await invoke('update_task_overrides', { taskId, patch: { postCompletionAction: 'migrateToProject' } })
    const { path } = (await invoke('create_task_env', { taskId })).worktree
    const spec = { agentId: 'scripted', label: 'Pears', cwd: path, threadId: 'pears' }
    await invoke('ensure_ai_session_view', { spec })
    await invoke('start_ai_session_runtime', { threadId: 'pears' })
    const folder = path.slice(2).replaceAll('\\', '/')
    // The file exists only in the worktree and isn't committed here, so finding it in the project
    // shows that completing the task has brought it over.
    writeFileSync(join(folder, 'pears.txt'), 'pears 2\n')
    const { workflow } = await invoke('complete_task', { taskId })
    if (!existsSync(join(project, 'pears.txt')) || existsSync(folder))
      throw new Error(`It ends with ${JSON.stringify(workflow)}`)
  },
  async 'quitting saves what runs'() {
    await page.getByRole('treeitem', { name: 'serve' }).click()
    await page.keyboard.press('Control+Enter')
    // Quitting earlier could meet a script that doesn't serve yet, and then the freed port below
    // would prove nothing.
    await until(async () => !(await isFree(PORT)), 'Nothing serves')
    // The pattern allows a single bullet, followed by "serve". A second program in the list, such
    // as the idle shell, would fail the step.
    const asked = await quit()
    // The terminal from above stands at its prompt.
    if (!/^[^•]*• serve[^•]*$/.test(asked)) throw new Error(`It asks: ${asked}`)
    await until(() => isFree(PORT), 'The port is taken')
    await open()
    await page.getByRole('treeitem', { name: 'serve' }).click()
    // After the restart, the pane has to show a row of output again without the script being
    // started by this step.
    await shows('serve', '\nserving')
    if (await page.getByText('live process was lost').count()) throw new Error('The backend was killed')
  },
}

let failed = false
for (const [name, step] of Object.entries(steps))
  try {
    await step()
    console.log(`ok      ${name}`)
  } catch (error) {
    failed = true
    console.log(`FAILED  ${name}\n${error.message}`)
    // A failed step doesn't stop the others as long as the main window is there. Without it, each
    // further step would only wait for its time limit.
    if (!(await page?.getByRole('tab', { name: 'Scripts' }).count())) break
  }
const picture = join(lab, 'window.png')
await page?.screenshot({ path: picture }).catch(() => {})
console.log(`The window at the end: ${picture}`)
// If Orvo can't be quit properly, its process is ended. This doesn't change the exit code, which
// depends on the steps alone.
await quit().catch(() => host?.kill())
process.exit(failed ? 1 : 0)
