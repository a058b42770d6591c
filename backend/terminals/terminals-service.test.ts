/*
 * Exercises the terminals service with real shells, scripts and signals, in a temporary folder
 * that serves as home folder and data folder at once. Each test gets a new backend and service
 * from the shared setup, attaches panes, types into them through the handlers, and polls until the
 * shells or scripts have caught up. A restart is played by closing the service and creating
 * another on the same backend, and a kill by creating the other one without closing the first.
 * Both replace the shared `service` and `handlers`, so helpers look these up when they are called
 * instead of keeping them. Shells that aren't installed are skipped or pass without a check in the
 * tests that run in several shells.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { encodePromptSubmission } from '@shared/terminals/blocks/prompt-submission.ts'
import { ENDED_WITH_APP } from '@shared/terminals/terminal-status.ts'
import { toRealPath } from '@system/places.ts'
import { findProgram } from '@system/programs.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import type { Client } from '../clients.ts'
import type { Handlers, RunningBackend } from '../service.ts'
import { openBackend } from '../service.ts'
import { isRunning } from '@system/processes.ts'
import { putProject } from '../workspace/app-data.ts'
import { hasFolder } from '../workspace/project-folder.ts'
import { createTerminalsService } from './terminals-service.ts'

let folder: string
let handlers: Required<Handlers>
let backend: RunningBackend
let service: ReturnType<typeof createTerminalsService>
beforeEach(() => {
  // The real path is needed because the temporary folder may lie behind a link, as on macOS. Tests
  // compare this path with the folders that shells report, and those would differ in spelling.
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'terminals-')))
  vi.stubEnv('ORVO_DATA', folder)
  vi.stubEnv('SHELL', '/bin/bash')
  // Uses an empty home folder, because the start-up files of whoever runs the tests may take longer than a test.
  vi.stubEnv('HOME', folder)
  // Terminals on macOS open login shells, and there bash reads only this file.
  writeFileSync(join(folder, '.bash_profile'), '[ ! -e ~/.bashrc ] || . ~/.bashrc\n')
  backend = openBackend(() => {})
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  // The order matters: sessions are stopped while the service still knows them, the service is
  // closed while its database is open, and the folder goes last. `service` is read at the end of
  // the test, so this ends the service that a test has put in place of the first one.
  onTestFinished(async () => {
    // A test that fails within `dropLongAgo` leaves `setTimeout` faked. The steps below could then
    // wait for a timer that never fires.
    vi.useRealTimers()
    for (const { sessionId } of service.listActivity!())
      await handlers.stop_session({ sessionId: sessionId! })
    await service.close!()
    backend.close()
    // Processes that were ended just now may still write to the folder while it is being removed,
    // which makes the removal fail with an error such as ENOTEMPTY. The retries bridge that
    // moment.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })
})
/**
 * All bindings made here share the project `p`, so without other fields they lead to the same
 * terminal, with the key `shell:project:p`. An `envId` is appended to that key, and an
 * `instanceId` added by a test gives a separate terminal. Without an `envId`, the field is left
 * out entirely instead of being undefined.
 */
const shell = (envId?: string): ShellBinding => ({
  kind: 'shell',
  scope: 'project',
  projectId: 'p',
  groupId: null,
  label: 'p',
  cwd: folder,
  ...(envId && { envId }),
})
/**
 * Returns a function that counts how often shells have begun a prompt since now, or have drawn all of it. zsh doesn't draw a
 * prompt for which a line was typed ahead.
 */
function countPrompts(isDrawn = false): () => number {
  // A prompt has two marks: one where its text begins, and one where the text ends and the typed
  // command would begin. Waiting for the second makes sure that the whole prompt has been printed.
  const counted = isDrawn ? 'command-start' : 'prompt-start'
  let count = 0
  // Events of all sessions are counted, so a test with several shells gets their sum. Call this
  // before the shell is attached, or its first prompt may be missed.
  onTestFinished(
    backend.onEvent('session:shell-integration', ({ kind }) => {
      if (kind === counted) count++
    }),
  )
  return () => count
}
/** Command that runs until `goOn` is called. */
const WAIT = `sh -c 'until [ -e "$HOME/go" ]; do sleep 0.05; done'`
/**
 * The file stays once it is written. A second `WAIT` in the same test would therefore end at once.
 */
const goOn = () => writeFileSync(join(folder, 'go'), '')
/**
 * The view has the same id as its pane, which is why input is sent with both set to the same
 * value. Attaching again does no harm and returns the present output, so many tests use it to read
 * a terminal.
 */
const attach = (paneId: string, binding: PaneBinding) =>
  handlers.terminal_attach({ paneId, viewId: paneId, binding, cols: 80, rows: 24 })

test('panes can be listed after the history of one was cleared', async () => {
  await attach('a', shell())
  // The stop is addressed to the pane, but the clearing below to the terminal's key. The pane is
  // still attached when its terminal loses its history, and the list has to cope with that.
  await handlers.stop_terminal_panes({ paneIds: ['a'] })
  await handlers.clear_terminal_history({ key: 'shell:project:p' })
  expect(await handlers.list_terminal_pane_states(null)).toEqual([])
})

test('clearing the output of a script clears its result, too', async () => {
  await attach('a', { kind: 'customScript', command: 'exit 3', cwd: folder })
  await handlers.start_terminal_panes({ paneIds: ['a'] })
  const status = async () => (await handlers.list_terminal_pane_states(null))[0]!.displayStatus
  await expect.poll(status).toBe('failed')
  // The exit code 3 has made the script `failed`. Once its output is gone, nothing on the page
  // would explain that result, so the status goes back to `idle`.
  await handlers.clear_terminal_pane({ paneId: 'a' })
  expect(await status()).toBe('idle')
})

test("nothing starts in a new folder at a renamed project's old path", async () => {
  const path = join(folder, 'shop')
  mkdirSync(join(path, '.git'), { recursive: true })
  const { documents } = backend.database
  const project: Project = { id: 'p', name: 'shop', path, scriptGroups: [] }
  putProject(documents, project)
  // Checked before the rename, so that the refusals below can be put down to the move and not to a
  // project that was never found.
  expect(await hasFolder(documents, project)).toBe(true)
  renameSync(path, join(folder, 'store'))
  // The old path exists again, and so does the folder in which the script is to run. A check that
  // merely looks whether these paths exist would let both terminals start in the wrong project.
  mkdirSync(join(path, 'web'), { recursive: true })
  const lastError = `The folder ${path} is missing. Locate it, or remove the project.`
  // The two kinds of terminal refuse in different ways. A shell starts when it is attached, so
  // attaching it rejects. A script can be attached without running, so its error is reported in
  // `health` by the start, together with a null `sessionId`.
  await expect(attach('shell', { ...shell(), cwd: path })).rejects.toThrow(lastError)
  await attach('script', { kind: 'customScript', command: 'touch here', cwd: join(path, 'web') })
  const started = await handlers.start_terminal_panes({ paneIds: ['script'] })
  expect(started).toMatchObject([{ sessionId: null, health: { lastError } }])
})

test('a late Stop or Restart does not affect the next run', async () => {
  await attach('a', { kind: 'customScript', command: 'sleep 60', cwd: folder })
  const paneIds = ['a']
  const [first] = await handlers.start_terminal_panes({ paneIds })
  // Keeps the session that the page saw when the button was pressed. The first restart matches it
  // and begins a second session. From then on the same request is out of date, and has to return
  // the state of the second run without touching it.
  const seen = { paneIds, sessionId: first!.sessionId! }
  const [second] = await handlers.restart_terminal_panes(seen)
  expect(second!.sessionId).not.toBe(seen.sessionId)
  for (const late of ['restart_terminal_panes', 'stop_terminal_panes'] as const)
    expect(await handlers[late](seen)).toMatchObject([{ status: 'running', sessionId: second!.sessionId }])
})

test('a server that a script has left running is listed, and can be stopped', async () => {
  // The script itself ends with success after 0.3 seconds, while `sleep 61` goes on. The short
  // sleep gives `nohup` time to begin ignoring the hangup before the terminal of the script goes
  // away.
  await attach('a', { kind: 'customScript', command: 'nohup sleep 61 & sleep 0.3', cwd: folder })
  const [started] = await handlers.start_terminal_panes({ paneIds: ['a'] })
  const list = () => service.listActivity!()
  // Status and liveness are separate here: `succeeded` is the result of the script, and `live`
  // tells about the process that it left behind. The command shown is that of the remaining
  // process, not that of the script.
  await expect.poll(list).toMatchObject([{ displayStatus: 'succeeded', command: 'sleep 61', live: true }])
  await handlers.stop_session({ sessionId: started!.sessionId! })
  expect(list()).toMatchObject([{ live: false }])
})

test('the output of a script stays above its next run, but not in the log and links of that run', async () => {
  // `$$` is the process id of the script's shell, so it differs between the two runs. With the id
  // 12345, for example, a run prints port 4000 + 345 = 4345 and `run 12345`. This tells the output
  // and the links of the runs apart.
  const command = 'echo http://localhost:$((4000 + $$ % 1000)); echo run $$'
  const binding: PaneBinding = { kind: 'customScript', command, cwd: folder }
  const { state } = await attach('a', binding)
  const run = async () => {
    // A restart also works for the first run, when nothing is running yet. The poll then waits for
    // the end of the script, so that the log is read when it is complete.
    await handlers.restart_terminal_panes({ paneIds: ['a'] })
    await expect.poll(() => service.listActivity!()).toMatchObject([{ live: false }])
    const { seedBase64 } = await handlers.read_terminal_log({ key: state.key })
    return Buffer.from(seedBase64, 'base64').toString()
  }
  // The elements of the array are evaluated one after the other, so the second run starts after
  // the log of the first one was read.
  const [first, second] = [await run(), await run()]
  expect(second).not.toContain(/run \d+/.exec(first)![0])
  const both = await attach('a', binding)
  // In contrast to the log, a view gets both runs, with the line that announces the new run
  // between them. The `s` flag lets the dots match across line breaks.
  expect(Buffer.from(both.seedBase64, 'base64').toString()).toMatch(
    /^http.*run \d+.*run again.*http.*run \d+/is,
  )
  // Each run has printed its own address. A single link means that the one of the former run was
  // forgotten when the next run began.
  expect(both.state.detectedLinks).toHaveLength(1)
})

test('a full-screen script that crashes gives the mouse back, and its last words stay', async () => {
  // Switches to the alternate screen (1049), asks for all mouse movements (1003), and then kills
  // its own shell with a signal that can't be caught. The script thus has no chance to reset
  // either mode.
  const command = `printf '\\033[?1049h\\033[?1003hpanic'; kill -9 $$`
  const binding: PaneBinding = { kind: 'customScript', command, cwd: folder }
  await attach('a', binding)
  await handlers.start_terminal_panes({ paneIds: ['a'] })
  await expect.poll(() => service.listActivity!()).toMatchObject([{ live: false }])
  const { seedBase64 } = await attach('a', binding)
  // The output has to end with the sequence that turns mouse reports off, printed after the last
  // words of the script. It is added by the stream when the script has ended, since the script
  // couldn't do so.
  expect(Buffer.from(seedBase64, 'base64').toString()).toMatch(/panic[^]*\x1b\[\?1003l$/)
})

test('GnuPG asks for passphrases in the terminal of its script', async () => {
  // Simulates a backend that was itself started from a terminal. If a script inherited this
  // variable, GnuPG would ask in that other terminal, where nobody expects the question.
  vi.stubEnv('GPG_TTY', '/dev/pts/of-npm-start')
  const command = 'echo "asks in [$GPG_TTY]"'
  const { state } = await attach('a', { kind: 'customScript', command, cwd: folder })
  await handlers.start_terminal_panes({ paneIds: ['a'] })
  const printed = async () => {
    const { seedBase64 } = await handlers.read_terminal_log({ key: state.key })
    return String(Buffer.from(seedBase64, 'base64'))
  }
  // The brackets make an empty variable visible. Without them, missing output and an empty value
  // would look alike.
  await expect.poll(printed).toContain('asks in []')
})

test("a folder's variables replace those of all projects, but not those of an agent at its sign-in", async () => {
  const own = { id: 'own', name: 'Own', command: 'own', args: [], env: { ACCOUNT: 'agent' } }
  // The same variable is set at three levels: `all` for all projects, `folder` by the folder's
  // environment, and `agent` by the agent itself. The script has to print `folder`, and the
  // sign-in `agent`, so each level replaces the one before it.
  const globalVariables = [{ name: 'ACCOUNT', value: 'all' }]
  backend.database.documents.put('settings', 'app', { customAgents: [own], globalVariables })
  const nothing = () => {}
  const environmentIn = () => Promise.resolve({ ACCOUNT: 'folder' })
  const listener = { started: nothing, printed: nothing, ended: nothing, environmentIn }
  service = createTerminalsService(backend, listener)
  handlers = service.handlers as Required<Handlers>
  const purpose = { kind: 'agentLogin', agentId: 'own', methodId: 'key' } as const
  const script = { kind: 'customScript', command: 'echo "[$ACCOUNT]"', cwd: folder } as const
  await attach('script', script)
  // The command is the same as that of the script, and just the purpose differs. The agent's value
  // therefore can't come from the command.
  await attach('login', { ...script, purpose })
  await handlers.start_terminal_panes({ paneIds: ['script', 'login'] })
  const printed = async (paneId: string, binding: PaneBinding) =>
    Buffer.from((await attach(paneId, binding)).seedBase64, 'base64').toString()
  await expect.poll(() => printed('script', script)).toContain('[folder]')
  await expect.poll(() => printed('login', { ...script, purpose })).toContain('[agent]')
})

test('a script that was stopped while its folder still loads its variables never starts', async () => {
  // Becomes the function that resolves the environment, as soon as the service asks for it. Until
  // then, calling it does nothing.
  let load = (_: NodeJS.ProcessEnv) => {}
  const environmentIn = () => new Promise<NodeJS.ProcessEnv>(resolve => (load = resolve))
  const nothing = () => {}
  const listener = { started: nothing, printed: nothing, ended: nothing, environmentIn }
  service = createTerminalsService(backend, listener)
  handlers = service.handlers as Required<Handlers>
  await attach('a', { kind: 'customScript', command: 'touch here', cwd: folder })
  // Not awaited, because the start can't finish before the environment has been loaded, which
  // happens further down.
  const started = handlers.start_terminal_panes({ paneIds: ['a'] })
  // Gives the service time to ask for the environment. The stop then arrives in the middle of the
  // start, and `load` is the real resolver by the time it is called.
  await new Promise(resolve => setTimeout(resolve, 100))
  await handlers.stop_terminal_panes({ paneIds: ['a'] })
  load({})
  // The start still resolves after the stop, but without a session. The missing file shows that
  // the command wasn't run in between, either.
  expect(await started).toMatchObject([{ sessionId: null }])
  expect(existsSync(join(folder, 'here'))).toBe(false)
})

test('an old failure does not look new after a restart', async () => {
  await attach('a', { kind: 'customScript', command: 'exit 3', cwd: folder })
  await handlers.start_terminal_panes({ paneIds: ['a'] })
  const status = async () => (await handlers.list_pane_statuses(null))[0]!
  await expect.poll(async () => (await status()).displayStatus).toBe('failed')
  const before = await status()
  await service.close!()
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  // The whole status is compared, not just `failed`. Anything in it that changed by the reload
  // would make the failure look like a new one.
  expect(await status()).toEqual(before)
})

test('a script that ran when the window was closed says so until it runs again', async () => {
  await attach('a', { kind: 'customScript', command: 'sleep 60', cwd: folder })
  await attach('b', { kind: 'customScript', command: 'exit 0', cwd: folder })
  await handlers.start_terminal_panes({ paneIds: ['a', 'b'] })
  const details = async () =>
    (await handlers.list_pane_statuses(null)).map(({ detail, displayStatus }) => [displayStatus, detail])
  // Waits for the end of `b` while `a` sleeps on. The restart below then finds one script that has
  // ended by itself and one that is cut off.
  await expect.poll(details).toEqual(expect.arrayContaining([['succeeded', null]]))
  // In the first round, a running script is closed. In the second, the service merely reads a
  // stopped one from storage and writes it back, and the explanation has to survive that as well.
  for (let time = 1; time <= 2; time++) {
    await service.close!()
    service = createTerminalsService(backend)
    handlers = service.handlers as Required<Handlers>
    expect(await details()).toEqual(
      expect.arrayContaining([
        ['stopped', ENDED_WITH_APP],
        ['succeeded', null],
      ]),
    )
  }
  await attach('a', { kind: 'customScript', command: 'sleep 60', cwd: folder })
  await handlers.start_terminal_panes({ paneIds: ['a'] })
  // The explanation belongs to the former run, so the new run has to begin without it.
  expect(await details()).toEqual(expect.arrayContaining([['running', null]]))
})

// In both cases no marks tell when a command begins or ends. `sh` has none from the beginning, and
// in the second case the start file of bash replaces the shell by `sh` before the first prompt.
test.each([
  ['sh', ''],
  ['bash', 'exec sh'],
])(
  'a shell without marks is listed as running while a command runs, and in the folder where it is: %s %s',
  async (name, startFile) => {
    vi.stubEnv('SHELL', findProgram(name)!)
    writeFileSync(join(folder, '.bashrc'), startFile)
    await attach('a', shell())
    await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: `cd /; ${WAIT}\r` })
    await expect.poll(() => service.listActivity!()).toMatchObject([{ live: true, displayStatus: 'running' }])
    goOn()
    await expect.poll(() => service.listActivity!()).toMatchObject([{ live: false }])
    // The shell has reported neither the command nor its folder. The service has to find out by
    // itself that `cd /` took effect.
    expect(await handlers.list_terminal_pane_states(null)).toMatchObject([{ liveCwd: '/' }])
  },
)

test.runIf(process.platform === 'linux')(
  'a job goes on after closing only if it is not listed as ending',
  async () => {
    const prompts = countPrompts(true)
    await attach('a', shell())
    await expect.poll(prompts).toBe(1)
    const run = (data: string) =>
      handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: `${data}\r` })
    // Cuts off the closing quote of `WAIT` and puts it behind the added command, so that the same
    // `sh` runs both. For `lasting` this gives `sh -c 'until …; done; touch "$HOME/lasting"'`.
    const wait = (name: string) => `${WAIT.slice(0, -1)}; touch "$HOME/${name}"'`
    // The jobs differ in `nohup` alone. It makes the first one ignore the hangup that arrives when
    // its terminal is closed.
    const [lasting, ending] = [`nohup ${wait('lasting')} &`, `${wait('ending')} &`]
    await run(lasting)
    await expect.poll(prompts).toBe(2)
    await expect
      .poll(() => service.listActivity!())
      .toMatchObject([{ live: true, command: lasting, ending: '' }])
    await run(ending)
    await expect.poll(prompts).toBe(3)
    // `command` names both jobs, joined by a comma, but `ending` names the one that won't survive
    // the closing of the app.
    expect(service.listActivity!()).toMatchObject([{ command: `${lasting}, ${ending}`, ending }])
    await service.close!()
    goOn()
    // Waiting for the lasting job comes first. It proves that `goOn` has had its effect, without
    // which the missing file of the other job would tell nothing.
    await expect.poll(() => readdirSync(folder)).toContain('lasting')
    expect(readdirSync(folder)).not.toContain('ending')
  },
)

test('after a restart, a terminal in a pane is listed before the pane is shown', async () => {
  await attach('a', shell())
  await attach('b', { ...shell(), instanceId: '2' })
  // With its pane gone, the first terminal has to disappear from the list after the restart. The
  // second one is expected there although no pane is attached to the new service yet, and it isn't
  // live because its shell hasn't started again.
  await handlers.drop_terminal_pane({ paneId: 'a' })
  await service.close!()
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  expect(service.listActivity!()).toMatchObject([{ binding: { instanceId: '2' }, live: false }])
})

test('clearing a shell keeps the whole prompt, also one of two lines', async () => {
  await attach('a', shell())
  const read = () => {
    // Called without `await`, because this handler returns its result directly. That lets `read`
    // be used in plain `expect` calls below.
    const { seedBase64 } = handlers.read_terminal_log({ key: 'shell:project:p' }) as { seedBase64: string }
    return Buffer.from(seedBase64, 'base64').toString()
  }
  const isReady = async () => (await handlers.list_terminal_pane_states(null))[0]!.shellIntegration
  await expect.poll(isReady).toBe(true)
  // Bash turns the `\n` within `PS1` into a line break, so the prompt is `place` on one line and
  // `> ` on the next.
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: `PS1='place\\n> '\r` })
  await expect.poll(read).toMatch(/place\s+> /)
  await handlers.clear_terminal_pane({ paneId: 'a' })
  // Keeping just the text behind the last line break would leave `> `. The stream therefore looks
  // for the mark at the beginning of the prompt when the shell is waiting at one. The typed `PS1=`
  // line stands above that mark, and has to be gone.
  expect(read()).toMatch(/place\s+> /)
  expect(read()).not.toContain('PS1=')
})

test('a folder is in use by a shell once a command has run in it', async () => {
  await attach('a', shell())
  const isReady = async () => (await handlers.list_terminal_pane_states(null))[0]!.shellIntegration
  await expect.poll(isReady).toBe(true)
  // An open shell alone doesn't count, or each folder in which a terminal was merely opened would
  // seem to be in use.
  expect(service.isUsedIn(folder)).toBe(false)
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'true\r' })
  await expect.poll(() => service.isUsedIn(folder)).toBe(true)
  expect(service.isUsedIn(join(folder, 'other'))).toBe(false)
  const deep = join(folder, 'deep')
  mkdirSync(deep)
  // Two lines are sent at once. `cat` without arguments waits for input, so the shell stays at
  // work in the new folder until the test ends it.
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'cd deep\rcat\r' })
  await expect.poll(() => service.isAtWorkIn(deep)).toBe(true)
  // Ctrl+D is the end of input for `cat`, so the command ends and the shell returns to its prompt.
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: '\x04' })
  await expect.poll(() => service.isAtWorkIn(folder)).toBe(false)
  // After a restart, the folder counts as in use even before the shell has started again.
  await service.close!()
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  expect(service.isUsedIn(folder)).toBe(true)
  await handlers.drop_terminal_pane({ paneId: 'a' })
  await expect.poll(() => service.isUsedIn(folder)).toBe(false)
})

test('the output of a terminal can be read in its pane when its worktree is gone', async () => {
  const tree = join(folder, 'fix')
  mkdirSync(tree)
  const envId = `wt:${tree}`
  const there = { ...shell(envId), cwd: tree }
  await attach('a', there)
  await attach('b', { ...there, instanceId: '2' })
  const read = async () => {
    const { seedBase64, state } = await attach('a', there)
    return `${state.status} ${Buffer.from(seedBase64, 'base64').toString()}`
  }
  // The shell computes 42 and appends a 0. The typed line itself doesn't contain `420`, so finding
  // it proves that the command has run and not just that the input was echoed.
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'echo $((6 * 7))0\r' })
  await expect.poll(read).toContain('420')
  // Leaves the second terminal of the worktree without a pane. Nobody could read its output any
  // more, so the release below has to remove it, while the first one is kept.
  await handlers.drop_terminal_pane({ paneId: 'b' })
  rmSync(tree, { recursive: true })
  await handlers.release_env_terminal_runtimes({ envId, onlyIfGone: true })
  // Attaching in the missing folder neither fails nor starts a shell. It returns the former output
  // with the status `stopped`.
  expect(await read()).toMatch(/^stopped .*420/s)
  const keys = (await handlers.list_pane_statuses(null)).map(({ key }) => key)
  expect(keys).toEqual([`shell:project:p@env:${envId}`])
})

test.each([[true], [false]])(
  'a command that works elsewhere goes on when the worktree of its terminal goes, gone before: %s',
  async isGone => {
    const tree = join(folder, 'fix')
    mkdirSync(tree)
    const there = { ...shell(`wt:${tree}`), cwd: tree }
    await attach('a', there)
    const isReady = async () => (await handlers.list_terminal_pane_states(null))[0]!.shellIntegration
    await expect.poll(isReady).toBe(true)
    // The shell leaves the worktree before `cat` begins to wait. The command thus works in the
    // parent folder, and the loss of the worktree doesn't concern it.
    await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'cd ..\rcat\r' })
    await expect.poll(() => service.isAtWorkIn(folder)).toBe(true)
    if (isGone) rmSync(tree, { recursive: true })
    await handlers.release_env_terminal_runtimes({ envId: `wt:${tree}` })
    expect(service.isAtWorkIn(folder)).toBe(true)
  },
)

/** Closes a pane for good, and skips the time after which its idle shell is ended. */
async function dropLongAgo(paneId: string): Promise<void> {
  // The timers have to be faked before the pane is dropped, because `advanceTimersByTime` reaches
  // just those that were created while faked. Other clocks stay real, and `setTimeout` is restored
  // at the end so that later polls can wait.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await handlers.drop_terminal_pane({ paneId })
  vi.advanceTimersByTime(60_000)
  vi.useRealTimers()
}

test('an idle shell keeps running while any pane can show it again', async () => {
  // The environment gives this shell a key of its own, although it runs in the same folder as the
  // plain one. The two panes can thus switch from one shell to the other.
  const there = shell(`wt:${folder}`)
  const { sessionId } = await attach('a', there)
  await attach('b', there)
  const isReady = async () => (await handlers.list_terminal_pane_states(null))[0]!.shellIntegration
  await expect.poll(isReady).toBe(true)
  await attach('a', shell())
  await attach('b', shell())
  // At this time, no pane shows the first shell. Pane `a` has shown it before and can return to
  // it, so dropping `b` must not end it.
  await dropLongAgo('b')
  await expect(attach('a', there)).resolves.toMatchObject({ sessionId, state: { status: 'running' } })
  // A shell that is being ended may still look alive at first. The pause and the second check
  // would notice an end that was merely delayed.
  await new Promise(resolve => setTimeout(resolve, 300))
  await expect(attach('a', there)).resolves.toMatchObject({ sessionId, state: { status: 'running' } })
})

// Covers a command in front, one in the background, and one that is suspended. With `$$`, the last
// stops its own `sh`, which then stays as a stopped job and still counts as work that could be
// lost.
test.each([
  ['sh', 'sleep 100'],
  ['sh', 'sleep 100 &'],
  ...['bash', 'zsh', 'fish'].flatMap(name => [
    [name, 'sleep 100 &'],
    [name, `sh -c 'kill -STOP $$'`],
  ]),
])('in %s, "%s" counts as running, and keeps its shell when the pane is closed', async (name, line) => {
  const path = findProgram(name!)
  if (!path) return
  vi.stubEnv('SHELL', path)
  const prompts = countPrompts()
  const { sessionId, state } = await attach('a', shell())
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: `${line}\r` })
  const item = () => service.listActivity!()[0]!
  // The name of the command is known from the marks alone. For `sh`, which has none, it's enough
  // that something is listed as live.
  await expect.poll(item).toMatchObject({ live: true, ...(state.shellIntegration && { command: line }) })
  // Shells that mark their prompts are at the next one by then.
  await expect.poll(prompts).toBeGreaterThan(state.shellIntegration ? 1 : -1)
  await dropLongAgo('a')
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(item()).toMatchObject({ live: true, sessionId })
})

/**
 * The handlers are looked up at the time of the call. The table below is built when the module is
 * loaded, before any setup has assigned them.
 */
const stop = (sessionId: string) => handlers.stop_session({ sessionId })
test.each([
  ['a command in a shell', 'it is stopped', stop],
  ['what a script has left running', 'it is stopped', stop],
  [
    'a command in a shell',
    'its worktree is deleted',
    () => handlers.release_env_terminal_runtimes({ envId: `wt:${folder}` }),
  ],
])('%s may save for long when %s', async (what, _, end) => {
  // What the process does when it is asked to end: it reports that it has heard the request, waits
  // for the file `go`, and then reports that it has saved. If it is killed while it waits, `saved`
  // never appears.
  const save = 'touch heard; until [ -e go ]; do sleep 0.05; done; touch saved; exit'
  const command = `sh -c 'trap "${save}" INT TERM; touch up; while :; do sleep 0.05; done'`
  const isScript = what.includes('script')
  const script: PaneBinding = { kind: 'customScript', command: `nohup ${command} & sleep 0.3`, cwd: folder }
  await attach('a', isScript ? script : shell(`wt:${folder}`))
  // For a shell, which already runs since it was attached, this serves to get the session id. The
  // script begins here.
  const [started] = await handlers.start_terminal_panes({ paneIds: ['a'] })
  if (!isScript) await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: `${command}\r` })
  const isThere = (name: string) => () => existsSync(join(folder, name))
  await expect.poll(isThere('up')).toBe(true)
  const displayStatus = isScript ? 'succeeded' : 'running'
  await expect.poll(() => service.listActivity!()).toMatchObject([{ displayStatus }])
  // Not awaited yet, because the process saves until `goOn` is called further down.
  const ended = end(started!.sessionId!)
  await expect.poll(isThere('heard')).toBe(true)
  // Keeps the real clock under its own name. If the mock called `performance.now` itself, it would
  // call itself without end.
  const now = performance.now.bind(performance)
  // Makes a minute seem to pass at once, after the process has heard the request. If the service
  // gave up after a fixed time measured by this clock, it would kill the process during the pause
  // below, before it could save.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 60_000)
  onTestFinished(() => clock.mockRestore())
  await new Promise(resolve => setTimeout(resolve, 300))
  goOn()
  await ended
  expect(isThere('saved')()).toBe(true)
})

test.each(['bash', 'zsh', 'fish'])(
  'stopping a terminal ends the command in front in %s, whatever it ignores',
  async name => {
    const path = findProgram(name)
    if (!path) return
    vi.stubEnv('SHELL', path)
    await attach('a', shell())
    // An empty trap makes the process ignore the signals, so a polite request has no effect on it.
    // The loop starts a new `sleep` each second, and would otherwise go on forever.
    const data = `sh -c 'trap "" HUP TERM; echo pid=$$; while :; do sleep 1; done'\r`
    await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
    const printed = async () => {
      const { seedBase64 } = await handlers.read_terminal_log({ key: 'shell:project:p' })
      // The echoed input contains `pid=$$`, which has no digit behind the equals sign. The pattern
      // thus matches just what the command has printed.
      return /pid=(\d+)/.exec(Buffer.from(seedBase64, 'base64').toString())?.[1]
    }
    await expect.poll(printed).toBeDefined()
    const pid = Number(await printed())
    await handlers.stop_terminal_panes({ paneIds: ['a'] })
    await expect.poll(() => isRunning(pid)).toBe(false)
  },
)

test('processes that start-up files or a prompt start for themselves do not count as running', async () => {
  // Starts one process from the start file, and another before the first prompt. The variable
  // `helper` keeps later prompts from starting more, and `disown` takes the process off the job
  // list of the shell.
  writeFileSync(
    join(folder, '.bashrc'),
    `sleep 100 &\nPROMPT_COMMAND='[ "$helper" ] || { sleep 100 & helper=$!; disown; }'\n`,
  )
  await attach('a', shell())
  const state = async () => (await handlers.list_terminal_pane_states(null))[0]!
  // Signal 0 merely checks whether a process exists. Its success proves that the helper is still
  // running when the list says that nothing is live.
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'kill -0 $helper\r' })
  await expect.poll(state).toMatchObject({ lastExitSuccess: true })
  expect(service.listActivity!()).toMatchObject([{ live: false }])
})

test('the commands of a shell that has ended stay above those of the next', async () => {
  await attach('a', shell())
  const read = async () => {
    const view = { paneId: 'a', viewId: 'a', binding: shell(), cols: 80, rows: 24 }
    const { blocks } = await handlers.terminal_attach({ ...view, wantsBlocks: true })
    return blocks!
  }
  const type = (data: string) => handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  const isReady = async () => (await read()).shell.atPrompt
  await expect.poll(isReady).toBe(true)
  await type('echo one\r')
  await type('exit\r')
  const status = async () => (await handlers.list_terminal_pane_states(null))[0]!.status
  await expect.poll(status).toBe('exited')
  await handlers.start_terminal_panes({ paneIds: ['a'] })
  await expect.poll(isReady).toBe(true)
  await type('echo two\r')
  const commands = async () => (await read()).blocks.map(({ command }) => command)
  // The blocks of the first shell come first, including the `exit` that ended it. The new shell
  // continues the same list instead of beginning an empty one.
  await expect.poll(commands).toEqual(['echo one', 'exit', 'echo two'])
})

test.each(['bash', 'zsh', 'fish'].flatMap(name => findProgram(name) ?? []))(
  'in %s, a submitted command replaces the lines at the prompt',
  async shellPath => {
    vi.stubEnv('SHELL', shellPath)
    await attach('a', shell())
    const type = (data: string) => handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
    const read = async () => {
      const view = { paneId: 'a', viewId: 'a', binding: shell(), cols: 80, rows: 24 }
      return (await handlers.terminal_attach({ ...view, wantsBlocks: true })).blocks!
    }
    await expect.poll(async () => (await read()).shell.atPrompt).toBe(true)
    // The codes around the text mark it as pasted, so the shell takes the return in it as a line
    // break and runs nothing. Both lines then wait at the prompt.
    await type('\x1b[200~echo one\recho two\x1b[201~')
    await expect.poll(async () => (await read()).shell.typedAhead?.text).toBe('echo one\necho two')
    await type(encodePromptSubmission('echo three', { bracketedPaste: true })!)
    const last = async () => (await read()).blocks.at(-1)
    // Had the pasted lines been submitted along with the new command, the block would have another
    // command or more than one line of output.
    await expect.poll(last).toMatchObject({ command: 'echo three', lineCount: 1 })
  },
)

/** Opens a shell with its start file, and types and submits commands in it. */
async function openShell(name: string, startFile: string) {
  vi.stubEnv('SHELL', findProgram(name)!)
  // Gives `.bashrc` or `.zshrc`. Fish reads its settings from `.config/fish/config.fish` instead,
  // so a test that needs them there writes that file itself.
  writeFileSync(join(folder, `.${name}rc`), startFile)
  const view = { paneId: 'a', viewId: 'a', binding: shell(), cols: 80, rows: 24, wantsBlocks: true }
  // The shell starts with the first call of this, not with `openShell`. Files that a test writes
  // in between are thus in place before the shell reads them.
  const read = async () => (await handlers.terminal_attach(view)).blocks!
  const type = (data: string) => handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  const isReady = async () => (await read()).shell.atPrompt
  return {
    read,
    type,
    isReady,
    last: async () => (await read()).blocks.at(-1),
    // Waits for the prompt first. Otherwise the line would go to the command that is still
    // running, or to a start file that asks a question.
    submit: async (line: string) => {
      await expect.poll(isReady).toBe(true)
      await type(encodePromptSubmission(line, { bracketedPaste: true })!)
    },
  }
}
/** A block for a question of the shell itself. It gets the keys, as a running command does. */
const QUESTION = { command: '', status: 'running', outputEnd: null }

test.each(['bash', 'zsh', 'fish'].filter(findProgram))(
  'a question in the start file of %s gets the keys, also in the next shell of a pane',
  async name => {
    // Turns the echo off while it reads, as programs do that ask for a passphrase. The terminal
    // itself thus never prints the answer.
    const ask = 'sh -c \'printf "passphrase: "; stty -echo; read -r word; stty echo; echo; echo "got it"\''
    const { isReady, last, read, submit, type } = await openShell(name, `[ ! -e ~/asks ] || ${ask}\n`)
    mkdirSync(join(folder, '.config', 'fish'), { recursive: true })
    writeFileSync(join(folder, '.config', 'fish', 'config.fish'), `test -e ~/asks; and ${ask}\n`)
    await submit('echo one')
    await expect.poll(last).toMatchObject({ command: 'echo one', status: 'done' })
    // Created when the first shell is past its start file, so that this shell asked nothing. The
    // next one finds the file and asks before its first prompt.
    writeFileSync(join(folder, 'asks'), '')
    await submit('exit')
    await expect.poll(async () => (await handlers.list_terminal_pane_states(null))[0]!.status).toBe('exited')
    await handlers.start_terminal_panes({ paneIds: ['a'] })
    await expect.poll(last).toMatchObject(QUESTION)
    await type('horse\r')
    await expect.poll(isReady).toBe(true)
    expect(await last()).toMatchObject({ command: '', status: 'done' })
    await submit('echo two')
    await expect.poll(last).toMatchObject({ command: 'echo two', status: 'done' })
    // Searches everything that a view gets about the blocks, not just their commands. The answer
    // must not turn up as typed text, either.
    expect(JSON.stringify(await read())).not.toContain('horse')
  },
)
test('commands keep their output, also after a shell that marks no commands', async () => {
  const { read, submit, type } = await openShell('bash', '')
  await submit('echo one')
  const texts = async () =>
    Promise.all(
      (await read()).blocks.map(async ({ id }) => {
        const view = { paneId: 'a', blockId: id, endOffset: null }
        return Buffer.from((await handlers.terminal_block_output(view)).dataBase64, 'base64').toString()
      }),
    )
  await expect.poll(texts).toEqual(['one\r\n'])
  // First continues with a shell that has no marks, then with one that has them again. Neither
  // change may alter the output of the first command, or mix it with what `sh` has printed.
  for (const name of ['sh', 'bash']) {
    await service.close!()
    vi.stubEnv('SHELL', findProgram(name)!)
    service = createTerminalsService(backend)
    handlers = service.handlers as Required<Handlers>
    await read()
    if (name === 'sh') await type('echo two\r')
    // The first `two` ends the echoed line `echo two`, and the second is its output. In the round
    // with bash nothing is typed, so the same two texts have to come from what was kept.
    await expect.poll(texts).toEqual(['one\r\n', expect.stringMatching(/two\r\n\W*two\r\n/)])
  }
})
/**
 * With these options, the shell doesn't run a line in which it has replaced a history reference.
 * It puts the result back at the prompt to be confirmed.
 */
const verify = { bash: 'shopt -s histverify', zsh: 'setopt hist_verify' }
test.each(Object.entries(verify).filter(([name]) => findProgram(name)))(
  '%s gives back a line in which it has replaced "!!"',
  async (name, settings) => {
    const { last, read, submit } = await openShell(name, `${settings}\n`)
    await submit('echo one')
    await expect.poll(last).toMatchObject({ command: 'echo one', status: 'done' })
    await submit('true !!')
    // `!!` stands for the previous command, so `true !!` becomes `true echo one`. That text has to
    // be known as typed ahead, because the shell now waits with it.
    await expect.poll(async () => (await read()).shell.typedAhead?.text).toBe('true echo one')
  },
)
test('a background job is named although the shell is still busy with its prompt', async () => {
  const { last, submit } = await openShell('bash', `PROMPT_COMMAND='[ ! -e ~/slow ] || ${WAIT}'\n`)
  await submit('touch ~/slow; sleep 99 &')
  await expect.poll(last).toMatchObject({ status: 'done' })
  await expect
    .poll(() => service.listActivity!())
    .toMatchObject([{ live: true, command: 'touch ~/slow; sleep 99 &' }])
  goOn()
})
test('a new view gets the first lines of a command that has drawn its progress for hours', async () => {
  const { last, submit, read } = await openShell('bash', '')
  await submit('echo one')
  // Each 600th number ends a line, and the others are padded to 70 characters and overwritten
  // after a carriage return. That makes 129,783 × 71 bytes, about 9 MB, of which hardly anything
  // stays visible.
  const draw =
    "for (let n = 0; n < 130_000; n++) process.stdout.write(n % 600 ? `${n}`.padStart(70) + '\\r' : `minute ${n}\\n`)"
  writeFileSync(join(folder, 'train.cjs'), draw)
  const train = `'${process.execPath}' ~/train.cjs`
  await submit(train)
  await expect.poll(last).toMatchObject({ command: train, status: 'done' })
  // Leaves the terminal without this view, so that the next read counts as a new one. For a new
  // view, the stream brings back the lines from the beginning of the command.
  await handlers.detach_terminal_view({ paneId: 'a', viewId: 'a' })
  const { blocks } = await read()
  expect(blocks.map(({ command }) => command)).toEqual(['echo one', train])
  const view = { paneId: 'a', blockId: blocks[1]!.id, endOffset: null }
  const { dataBase64 } = await handlers.terminal_block_output(view)
  const lines = Buffer.from(dataBase64, 'base64')
    .toString()
    .match(/minute \d+/g)
  // The numbers 0, 600, 1200 and so on up to 129,600 are below 130,000. That makes 216 + 1 = 217
  // lines, and none of them may be missing.
  expect(lines).toEqual(Array.from({ length: 217 }, (_, n) => `minute ${n * 600}`))
})
test.skipIf(!findProgram('zsh'))('zsh can ask about the spelling of a command', async () => {
  const { last, submit, type } = await openShell('zsh', 'setopt correct\n')
  await submit('ech one')
  await expect.poll(last).toMatchObject(QUESTION)
  // A single key answers the question, without Enter. The block then carries the corrected command
  // instead of the one that was submitted.
  await type('y')
  await expect.poll(last).toMatchObject({ command: 'echo one', status: 'done' })
})

test('a submitted command runs whole although bash still asks whether to list all completions', async () => {
  await attach('a', shell())
  const type = (data: string) => handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  const view = { paneId: 'a', viewId: 'a', binding: shell(), cols: 80, rows: 24, wantsBlocks: true }
  const read = () => handlers.terminal_attach(view)
  await expect.poll(async () => (await read()).blocks!.shell.atPrompt).toBe(true)
  // Two tabs at an empty prompt make bash list all commands. As these are many, it asks first, and
  // reads the next key as the answer.
  await type('\t\t')
  const screen = async () => Buffer.from((await read()).seedBase64, 'base64').toString()
  await expect.poll(screen).toContain('possibilities?')
  await type(encodePromptSubmission('echo one', { bracketedPaste: true })!)
  const last = async () => (await read()).blocks!.blocks.at(-1)
  // If the question swallowed the first key of the submission, the rest would run as another
  // command. The name of the block shows that nothing was lost.
  await expect.poll(last).toMatchObject({ command: 'echo one', status: 'done' })
})

test('a shell whose hooks were removed counts as one without marks', async () => {
  await attach('a', shell())
  const type = (data: string) => handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  const state = async () => (await handlers.list_terminal_pane_states(null))[0]!
  await type(`${WAIT}; echo one\r`)
  await expect.poll(state).toMatchObject({ shellIntegration: true, displayStatus: 'running' })
  // Typed while the first command still runs, so the shell reads it after that one. Without its
  // hook, it no longer marks the prompts that follow.
  await type('unset PROMPT_COMMAND\r')
  goOn()
  const told = async () => (await state()).shellIntegration
  await expect.poll(told).toBe(false)
  // The marks no longer tell that the command is over. A shell that was still believed to have
  // marks would seem to run this command forever.
  expect((await state()).displayStatus).toBe('idle')
})

test('output that a job prints at the prompt stays above the next shell', async () => {
  const prompts = countPrompts(true)
  const log = async () => {
    const { seedBase64 } = await handlers.read_terminal_log({ key: 'shell:project:p' })
    return Buffer.from(seedBase64, 'base64').toString()
  }
  await attach('a', shell())
  await expect.poll(prompts).toBe(1)
  // The job prints when the next prompt has already been drawn, so its line stands behind that
  // prompt. An idle prompt at the end is normally dropped when a new shell begins, and here the
  // line would be lost with it.
  const data = `(${WAIT}; echo late) &\r`
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  await expect.poll(prompts).toBe(2)
  goOn()
  await expect.poll(log).toContain('late\r\n')
  await handlers.restart_terminal_panes({ paneIds: ['a'] })
  await expect.poll(prompts).toBe(3)
  expect(await log()).toContain('late\r\n')
})

test("lines that a shell's command has overwritten stay single lines in a narrower view", async () => {
  const prompts = countPrompts(true)
  await attach('a', shell())
  await expect.poll(prompts).toBe(1)
  // Draws the number over itself 200 times, padded with zeros to 70 digits. That fits into one row
  // of 80 columns, but takes two rows of 40, where a carriage return leads back to the second row
  // alone.
  const line = `printf '\\r%070d' $n`
  const data = `echo before; for n in $(seq 200); do ${line}; done; echo; echo after\r`
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  await expect.poll(prompts).toBe(2)
  const view = { paneId: 'a', binding: shell(), cols: 40, rows: 24 }
  await handlers.resize_terminal_view({ ...view, viewId: 'a' })
  // Another view of the same terminal, attached after the width has changed. It gets the output
  // drawn anew for that reason, and not as it was printed.
  const { seedBase64 } = await handlers.terminal_attach({ ...view, viewId: 'b' })
  const seed = Buffer.from(seedBase64, 'base64').toString()
  // Matches text at the beginning of a line or right behind a mark, which ends with the character
  // 7. Numbers left over from earlier rounds would appear as additional matches.
  expect(seed.match(/(?<=[\n\x07])(?:before|0{60}\d+|after)/g)).toEqual([
    'before',
    `${200}`.padStart(70, '0'),
    'after',
  ])
})

test('the output of a running command survives a kill of the backend', async () => {
  await attach('a', shell())
  const view = { paneId: 'a', viewId: 'a', binding: shell(), cols: 80, rows: 24, wantsBlocks: true }
  const printed = async () => {
    const { blocks } = await handlers.terminal_attach(view)
    const block = blocks!.blocks.find(({ command }) => command)
    if (!block) return null
    const output = await handlers.terminal_block_output({ paneId: 'a', blockId: block.id, endOffset: null })
    return Buffer.from(output.dataBase64, 'base64').toString()
  }
  const data = 'for n in 1 2 3 4; do sleep 0.2; echo line $n; done; sleep 60\r'
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data })
  await expect.poll(printed).toContain('line 4')
  const stored = join(folder, 'terminals')
  const isStored = (name: string) => readFileSync(join(stored, name), 'utf8').includes('line 4')
  // The output reaches the views before it is written to disk. What isn't in a file yet would be
  // lost by a kill, so the test waits for the last line there.
  await expect.poll(() => readdirSync(stored).some(isStored)).toBe(true)
  // The old service is left open while the new one starts on the same data, as after a kill, where
  // nothing could be stored at the end. It is kept in a variable because it still has to be closed
  // when the test is over.
  const killed = service
  onTestFinished(() => killed.close!())
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  expect(await printed()).toMatch(/line 1\s+line 2\s+line 3\s+line 4\s*$/)
})

test('a shell that was killed before its first prompt has lost no work', async () => {
  // The start file waits for a line that nobody types, so the shell never reaches a prompt.
  writeFileSync(join(folder, '.bashrc'), 'read -r\n')
  await attach('a', shell())
  // Starting a script stores it at once, and the shell with it.
  await attach('b', { kind: 'customScript', command: 'sleep 60', cwd: folder })
  await handlers.start_terminal_panes({ paneIds: ['b'] })
  await expect.poll(() => backend.database.documents.list('terminal')).toHaveLength(2)
  const killed = service
  onTestFinished(() => killed.close!())
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  const statuses = await handlers.list_pane_statuses(null)
  // The script was cut off, so it has failed. The shell hadn't run any command, so it is merely
  // idle. Sorting makes the check independent of the order in which they are listed.
  expect(statuses.map(({ displayStatus }) => displayStatus).toSorted()).toEqual(['failed', 'idle'])
})

test.runIf(process.platform === 'linux')(
  'the next start ends a script that was still saving when the backend was killed',
  async () => {
    // Handles the first interrupt by printing a word, and doesn't exit. The interval keeps the
    // process alive, as if it took long to save.
    const command = `"${process.execPath}" -e 'process.once("SIGINT", () => console.log("asked"))
      setInterval(() => {}, 1000); console.log("pid " + process.pid)'`
    const binding: PaneBinding = { kind: 'customScript', command, cwd: folder }
    const printed = async () => Buffer.from((await attach('a', binding)).seedBase64, 'base64').toString()
    await attach('a', binding)
    await handlers.start_terminal_panes({ paneIds: ['a'] })
    await expect.poll(printed).toContain('pid ')
    const id = Number(/pid (\d+)/.exec(await printed())![1])
    // Not awaited, because the script doesn't end upon the interrupt, and the rest of the test has
    // to happen while the stop is still under way.
    void handlers.stop_terminal_panes({ paneIds: ['a'] })
    await expect.poll(printed).toContain('asked')
    // Stores the terminal at once.
    await handlers.clear_terminal_pane({ paneId: 'a' })
    await expect
      .poll(() => backend.database.documents.list('terminal'))
      .toMatchObject([{ status: 'stopped' }])
    // The stored status already says `stopped` although the process is alive. The next service
    // therefore can't rely on that status when it looks for processes to end.
    expect(isRunning(id)).toBe(true)
    await createTerminalsService(backend).handlers.list_pane_statuses!(null)
    await expect.poll(() => isRunning(id)).toBe(false)
  },
)

test('the next shell starts in the last folder of the previous one, or in the project if that folder is gone', async () => {
  const inside = join(folder, 'src')
  mkdirSync(inside)
  const cwd = async () => (await handlers.list_terminal_pane_states(null))[0]!.liveCwd
  await attach('a', shell())
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'cd src\r' })
  await expect.poll(cwd).toBe(inside)
  await handlers.restart_terminal_panes({ paneIds: ['a'] })
  // Checked right after the restart, without polling. The new shell has to begin in this folder,
  // not to get there later.
  expect(await cwd()).toBe(inside)
  rmSync(inside, { recursive: true })
  await handlers.restart_terminal_panes({ paneIds: ['a'] })
  expect(await cwd()).toBe(folder)
})

test("a shell in a renamed folder is listed with the folder's new path", async () => {
  const [shop, store] = [join(folder, 'shop'), join(folder, 'store')]
  mkdirSync(shop)
  const drawn = countPrompts()
  await attach('a', { ...shell(), cwd: shop })
  await expect.poll(drawn).toBe(1)
  renameSync(shop, store)
  // Tells the service about the move. The shell itself keeps the old path in its own variable, so
  // the reports that follow have to be translated each time, or the old path would return with the
  // next prompt.
  service.followMoves({ [shop]: store })
  // Bash still reports the old folder.
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'true\r' })
  await expect.poll(drawn).toBe(2)
  expect(await handlers.list_terminal_pane_states(null)).toMatchObject([{ liveCwd: store }])
})

test('a shell writes ~ for a home folder behind a link', async () => {
  const home = join(folder, 'home')
  mkdirSync(join(folder, 'disk', 'shop'), { recursive: true })
  symlinkSync('disk', home)
  // The home folder is now a link to `disk`, while the project is given by its real path. Bash
  // compares these paths as text, so without help it would print the full path instead of
  // `~/shop`.
  vi.stubEnv('HOME', home)
  writeFileSync(join(home, '.bashrc'), "PS1='at \\w '\n")
  await attach('a', { ...shell(), cwd: join(folder, 'disk', 'shop') })
  const printed = async () => {
    const { seedBase64 } = await handlers.read_terminal_log({ key: 'shell:project:p' })
    return String(Buffer.from(seedBase64, 'base64'))
  }
  await expect.poll(printed).toContain('at ~/shop')
  // The short form is for the prompt alone. The service still lists the folder by its real path,
  // by which other code can find it.
  expect(await handlers.list_terminal_pane_states(null)).toMatchObject([
    { liveCwd: join(folder, 'disk', 'shop') },
  ])
})

test('a paired device does not resize a terminal that the desktop window shows', async () => {
  const phone: Client = { device: 'phone' }
  const told: [string, number][] = []
  const leave = backend.connect(phone, (event, payload) => {
    if (event === 'terminal:data') told.push([event, (payload as { data: Uint8Array }).data.length])
  })
  const size = async () => {
    const { seedBase64 } = await handlers.read_terminal_log({ key: 'shell:project:p' })
    // Takes the last size printed. The echoed input has `$(` behind the equals sign, and so is no
    // match.
    return [
      ...Buffer.from(seedBase64, 'base64')
        .toString()
        .matchAll(/size=(\d+)/g),
    ].at(-1)?.[1]
  }
  const isReady = async () => (await handlers.list_terminal_pane_states(null))[0]!.shellIntegration
  const view = { paneId: 'a', viewId: 'v', binding: shell(), rows: 24 }
  await attach('a', shell())
  await expect.poll(isReady).toBe(true)
  // The phone shows the same pane with 30 columns while the desktop has it open with 80. The
  // program in the terminal must still see 80.
  await handlers.terminal_attach({ ...view, cols: 30 }, phone)
  const ask = () =>
    handlers.write_terminal_input({ paneId: 'a', viewId: 'v', data: 'echo size=$(tput cols)\r' }, phone)
  await ask()
  await expect.poll(size).toBe('80')
  expect(told.length).toBeGreaterThan(0)
  // A phone can't type into a view that belongs to the desktop window.
  const foreign = { paneId: 'a', viewId: 'a', data: 'x' }
  expect(await handlers.write_terminal_input(foreign, phone)).toMatchObject({ accepted: false })
  // With the view of the desktop gone, the phone is the one that looks at the terminal, and its
  // width applies. Once the desktop attaches again, the width goes back to 80.
  await handlers.detach_terminal_view({ paneId: 'a', viewId: 'a' })
  await ask()
  await expect.poll(size).toBe('30')
  await attach('a', shell())
  leave()
  // Counted after the phone has left. Output that is printed from here on must no longer be sent
  // to it, even though its view was never detached.
  const before = told.length
  await handlers.write_terminal_input({ paneId: 'a', viewId: 'a', data: 'echo size=$(tput cols)\r' })
  await expect.poll(size).toBe('80')
  expect(told.length).toBe(before)
})

/** Returns all that is stored about terminals, in the database and in files. */
function readStored(): string {
  const files = join(folder, 'terminals')
  // The folder may not exist yet if no output has been written, and that counts as nothing stored.
  const outputs = existsSync(files)
    ? readdirSync(files).map(name => readFileSync(join(files, name), 'utf8'))
    : []
  return [...outputs, JSON.stringify(backend.database.documents.list('terminal'))].join('\n')
}
/**
 * Closes the service before the next one reads the data, so this is an orderly restart and not a
 * kill. The results of `openShell` stay usable, since they look up `handlers` at each call.
 */
async function restart(): Promise<void> {
  await service.close!()
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
}

test.each([
  ...['bash', 'zsh', 'fish'].filter(findProgram).map(name => [name, 'clear\r']),
  ['bash', 'reset\r'],
  // Ctrl+Alt+L, which clears the lines above the screen as well.
  ['bash', '\x1b\x0c'],
])('in %s, what %j clears from the screen is not stored either', async (name, keys) => {
  const { isReady, last, read, submit, type } = await openShell(name!, '')
  await submit('echo horse')
  await expect.poll(last).toMatchObject({ command: 'echo horse', status: 'done' })
  await expect.poll(isReady).toBe(true)
  await type(keys!)
  await expect
    .poll(async () => (await read()).blocks.some(({ command }) => command === 'echo horse'))
    .toBe(false)
  await submit('echo after')
  await expect.poll(last).toMatchObject({ command: 'echo after', status: 'done' })
  await restart()
  // Shows that the terminal was stored at all. Otherwise the missing word below would prove
  // nothing.
  expect(readStored()).toContain('after')
  expect(readStored()).not.toContain('horse')
})
test('what is cleared in a shell within the shell is not stored, but earlier commands are', async () => {
  const { last, submit, type } = await openShell('bash', '')
  await submit('echo before')
  // The inner shell prints no marks, so all that happens in it is the output of a single command
  // of the outer one. Clearing must thus remove part of a block, and leave the blocks above alone.
  await submit(`PS1='inner> ' sh`)
  const log = async () => {
    const { seedBase64 } = await handlers.read_terminal_log({ key: 'shell:project:p' })
    return Buffer.from(seedBase64, 'base64').toString()
  }
  await expect.poll(log).toContain('inner> ')
  await type('echo horse\r')
  await type('clear; echo after\r')
  // Requires the inner prompt behind the word. This tells the output of `echo` from the echoed
  // input, and makes sure that the clearing is over.
  await expect.poll(log).toMatch(/after\s+inner> $/)
  await type('exit\r')
  await expect.poll(last).toMatchObject({ status: 'done' })
  await restart()
  expect(readStored()).not.toContain('horse')
  for (const word of ['before', 'after']) expect(readStored()).toContain(word)
})

test.each(['bash', 'zsh', 'fish'].filter(findProgram))(
  'a command of %s that begins with a blank is not stored, but its output is',
  async name => {
    const startFile = 'HISTCONTROL=ignorespace\n'
    const { last, submit, type, isReady } = await openShell(name, startFile)
    await submit('echo before')
    await expect.poll(last).toMatchObject({ command: 'echo before', status: 'done' })
    // `tr` replaces h by m, o by o, r by u and s by s, so the output is `mouse`. Command and
    // output thus share no word, and can be looked for separately. The second command gives
    // `MOUSe` in the same way.
    await submit(' echo horse | tr hors mous')
    await expect.poll(last).toMatchObject({ command: expect.stringContaining('horse'), status: 'done' })
    await expect.poll(isReady).toBe(true)
    // Typed key by key instead of being submitted by the page, because the blank has to be noticed
    // either way.
    await type(' echo horse | tr hors MOUS\r')
    await expect.poll(last).toMatchObject({ command: expect.stringContaining('MOUS'), status: 'done' })
    await restart()
    expect(readStored()).not.toContain('horse')
    for (const word of ['before', 'mouse', 'MOUSe']) expect(readStored()).toContain(word)
  },
)

test('clearing the command history also removes commands from stored terminals, but not their output', async () => {
  const { last, submit } = await openShell('bash', '')
  await submit('echo horse | tr hors mous')
  await expect.poll(last).toMatchObject({ status: 'done' })
  await restart()
  // Without a leading blank, the command is stored at first. The removal below therefore has
  // something to remove.
  expect(readStored()).toContain('horse')
  await service.forgetCommands({ kind: 'all' })
  expect(readStored()).not.toContain('horse')
  expect(readStored()).toContain('mouse')
})

test('only those terminals stay stored that can be shown again after a restart', async () => {
  const { documents } = backend.database
  putProject(documents, { id: 'p', name: 'p', path: folder, scriptGroups: [] })
  const names = ['open', 'tab', 'closed', 'undoable']
  for (const name of names) {
    await attach(name, { ...shell(), instanceId: name })
    await handlers.write_terminal_input({ paneId: name, viewId: name, data: `echo in-${name}\r` })
  }
  // Gives a list with one workspace for each: `open` stands in an open tab, and `tab` in a
  // workspace that was closed recently. The other two terminals are named nowhere in the stored
  // layout.
  const [tabs, recentlyClosedWorkspaces] = ['open', 'tab'].map(name => [
    { root: { binding: { ...shell(), instanceId: name } } },
  ])
  documents.put('ui', 'workspace', { tabs, recentlyClosedWorkspaces })
  await handlers.stop_terminal_panes({ paneIds: names })
  // The last one was closed so recently that the page still offered "Undo".
  for (const paneId of ['tab', 'closed']) await handlers.drop_terminal_pane({ paneId })
  const stored = () => names.filter(name => readStored().includes(`in-${name}`))
  // Only the record of a shell's end, by a signal, is the last. An earlier one would be followed by writes of the killed backend.
  const exitCodes = () => documents.list<{ exitCode: number }>('terminal').map(({ exitCode }) => exitCode)
  // A shell ended by a signal has an exit code of 128 plus the number of the signal. All four have
  // to be recorded like this before the next service starts, so that the old one has nothing more
  // to write.
  await expect.poll(() => exitCodes().filter(code => code > 128).length).toBe(names.length)
  // Dropping two of the panes has removed nothing yet, because the page could still bring them
  // back.
  expect(stored()).toEqual(names)

  // After a crash of the backend, the page is still open, and can bring back all of them.
  const killed = service
  onTestFinished(() => killed.close!())
  service = createTerminalsService(backend)
  handlers = service.handlers as Required<Handlers>
  const { seedBase64 } = await attach('closed', { ...shell(), instanceId: 'closed' })
  expect(Buffer.from(seedBase64, 'base64').toString()).toContain('in-closed')
  await restart()
  await handlers.list_pane_statuses(null)
  // After an orderly restart, no page is left that could undo the closing. What remains are the
  // two terminals that the stored layout names, and `undoable` goes although its pane was never
  // dropped.
  expect(stored()).toEqual(['open', 'tab'])
  documents.delete('project', 'p')
  await restart()
  // The layout still names two terminals, but their project is gone, so they can't be shown any
  // more.
  expect(stored()).toEqual([])
})
