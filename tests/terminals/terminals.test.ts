/*
 * Tests terminals at the level of backend requests and events, without a window. Each test has a
 * temporary folder that serves as home and holds the data, and `start` puts a new backend on that
 * same folder, so a test can end or kill one backend and see what the next one makes of the stored
 * data. Most tests attach a view with `show`, start the pane, and then wait for events or poll,
 * since programs run on their own time. An epoch tells the output of one run from that of another.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'

let folder: string
let backend: BackendClient
/**
 * The data folder stays the same from call to call, so a second backend finds what the first one
 * stored. The previous backend must have ended before. Entries in `env` override the defaults,
 * such as the shell.
 */
const start = (env: NodeJS.ProcessEnv = {}) =>
  (backend = new BackendClient(join(folder, 'data'), { HOME: folder, SHELL: '/bin/bash', ...env }))
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-term-'))
  // Terminals on macOS open login shells, and there bash reads only this file.
  writeFileSync(join(folder, '.bash_profile'), '[ ! -e ~/.bashrc ] || . ~/.bashrc\n')
  start()
})
afterEach(async () => {
  await backend.end()
  await removeFolder(folder)
})

const run = (command: string): PaneBinding => ({ kind: 'customScript', command, cwd: folder })
const shell: PaneBinding = {
  kind: 'shell',
  scope: 'project',
  projectId: 'p',
  groupId: null,
  label: 'Shell',
  cwd: '',
}

/**
 * Attaches the one view of a pane that these tests use. `type` builds the same `viewId`, so a pane
 * must be shown before it gets input. The result holds the state, the epoch and, in `seedBase64`,
 * the earlier output.
 */
async function show(paneId: string, binding: PaneBinding) {
  await backend.invoke('set_terminal_interest', { paneIds: [paneId], runtimeKeys: [] })
  return backend.invoke('terminal_attach', { paneId, viewId: `${paneId}:1`, binding, cols: 80, rows: 24 })
}
const type = (paneId: string, data: string) =>
  backend.invoke('write_terminal_input', { paneId, viewId: `${paneId}:1`, data })
/**
 * Waits for a state event that fits the condition and returns its state. The condition need not be
 * about an end: some tests wait for a folder or a command's result with it.
 */
const ended = (fits: (state: TerminalPaneState) => boolean) =>
  backend.event('terminal:state', ({ state }) => fits(state)).then(({ state }) => state)
/** All output received by a view that was attached before the start. */
const received = (epoch: number) =>
  Buffer.concat(
    backend.events
      .filter(({ event }) => event === 'terminal:data')
      .map(({ payload }) => payload as { epoch: number; data: Uint8Array })
      .filter(chunk => chunk.epoch === epoch)
      .map(({ data }) => data),
  )

test('no output is lost of programs that print much and end at once', async () => {
  const file = join(folder, 'big')
  writeFileSync(file, Buffer.alloc(300_000, 'x'))
  await show('p', run(`cat big; printf 'the end'`))
  // Whether the last output is lost depends on timing, so a single run would prove little.
  for (let n = 0; n < 25; n++) {
    const [state] = await backend.invoke('restart_terminal_panes', { paneIds: ['p'] })
    const { epoch } = state!
    const { exitCode, displayStatus } = await ended(s => s.epoch === epoch && s.status === 'exited')
    expect([exitCode, displayStatus]).toEqual([0, 'succeeded'])
    // A slow view gets more output only after it has confirmed the earlier part.
    const drawn = async () => {
      // Each poll confirms all bytes received so far, which lets the backend send the next part.
      // Without this the output would stall before its end.
      const offset = received(epoch).length
      await backend.invoke('confirm_terminal_output', { paneId: 'p', viewId: 'p:1', epoch, offset })
      return received(epoch).length
    }
    await expect.poll(drawn).toBeGreaterThanOrEqual(300_007)
    const output = received(epoch)
    // The poll above accepts too much output as well, so the exact length is checked here: 300,000
    // bytes of the file and 7 of `the end`. Output sent twice would fail.
    expect([output.length, output.subarray(-7).toString()]).toEqual([300_007, 'the end'])
  }
})

/** The process ID distinguishes these commands from those of other test runs. */
const sleep = (n: number) => `sleep 432${n}.${process.pid}`
/**
 * Lists the IDs of the running test sleeps, one per line, or gives an empty string if there are
 * none. In a test process with ID 777, `sleep(1)` is `sleep 4321.777`, which the pattern `sleep
 * 432[0-9]\.777$` finds.
 */
const sleeping = () =>
  spawnSync('pgrep', ['-f', `sleep 432[0-9]\\.${process.pid}$`], { encoding: 'utf8' }).stdout

test("a second stop ends all processes in a script's terminal, even those that ignore SIGTERM", async () => {
  // Child processes inherit ignored signals, so the sleeps ignore SIGTERM and SIGHUP too. One runs
  // directly under the script and one under a subshell; the third would start if the script got
  // past `wait`.
  await show(
    'p',
    run(`trap '' TERM HUP; ${sleep(1)} & (trap '' TERM HUP; ${sleep(2)}) & echo up; wait; ${sleep(3)}`),
  )
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  // The script prints `up` only after it has set its trap, so the stops below meet a script that
  // really ignores the signals.
  await backend.event('terminal:data')
  const stop = () => backend.invoke('stop_terminal_panes', { paneIds: ['p'] })
  // After the first stop, a script may take as long as it needs to save.
  void stop()
  const [state] = await stop()
  expect(state).toMatchObject({ status: 'stopped', displayStatus: 'stopped' })
  await expect.poll(sleeping).toBe('')
})

test('a running script is listed until it has ended, whether a pane shows it or not', async () => {
  const list = () => backend.invoke('list_activity', null)
  const binding = run('echo up; sleep 1000')
  await show('p', binding)
  expect(await list()).toEqual([])
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  await backend.event('session:registered')
  // The pane goes while the script runs on, so the item listed next can't come from an open pane.
  await backend.invoke('drop_terminal_pane', { paneId: 'p' })
  const [item] = await list()
  expect(item).toMatchObject({ binding, displayStatus: 'running', live: true, stop: 'terminalSession' })
  void backend.invoke('stop_session', { sessionId: item!.sessionId! })
  await backend.event('session:exit')
  // The item stays in the list after the end, but is no longer live and offers no way to stop it.
  const [ended] = await list()
  expect(ended).toMatchObject({ displayStatus: 'stopped', live: false })
  expect(ended).not.toHaveProperty('stop')
})

test('a query to the terminal is answered once, however many views there are', async () => {
  // Both panes have the same binding and so show one script. It reads a line and prints it without
  // the ESC characters, so a reply passed on from both views would show as `[?1;2c[?1;2c`.
  const binding = run('read -rs answers; printf "read:%s" "$answers" | tr -d "\\033"')
  await show('p', binding)
  await show('q', binding)
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  for (const paneId of ['q', 'p']) await type(paneId, '\u001b[?1;2c')
  // Enter ends the line that `read` waits for. It comes after both replies, so a second one would
  // be in the same line.
  await type('q', '\r')
  await ended(({ status }) => status === 'exited')
  const { seedBase64 } = await show('q', binding)
  // Input that came before `read` was echoed by the terminal itself.
  expect(Buffer.from(seedBase64, 'base64').toString().split('read:')[1]).toBe('[?1;2c')
})

test('the backend stays responsive with a flood of output and with a program that never reads', async () => {
  await show('flood', run('yes'))
  // In line mode, the terminal would drop input that is too long for a line.
  const { epoch } = await show('deaf', run('stty -icanon -echo; echo up; sleep 100'))
  await backend.invoke('start_terminal_panes', { paneIds: ['deaf'] })
  // `epoch` was taken when the view was attached, before the start. The run that starts then has
  // the next number.
  await expect.poll(() => received(epoch + 1).toString()).toContain('up')
  await backend.invoke('start_terminal_panes', { paneIds: ['flood'] })
  let refused = 0
  // The program never reads, so these 12 million characters have to wait somewhere. At some point
  // the backend must refuse input with `queueFull` instead of storing more.
  for (let n = 0; n < 12; n++) {
    const { reason } = await type('deaf', 'x'.repeat(1_000_000))
    if (reason === 'queueFull') refused++
  }
  expect(refused).toBeGreaterThan(0)
  // The delay is measured for half a second while `yes` prints without a pause.
  const until = performance.now() + 500
  expect(await backend.usualDelay(() => performance.now() < until)).toBeLessThan(200)
})

// Each rc file has settings that hooks for the prompt must cope with: `set -u` makes unset
// variables an error, `PROMPT_COMMAND` ends in a semicolon or is an array, `PS1` uses `$?`, and a
// `precmd` sets the prompt anew each time.
test.each([
  ['bash', '/bin/bash', '.bashrc', `PS1='> '; set -u; PROMPT_COMMAND='true;'`],
  ['bash with a list of hooks', '/bin/bash', '.bashrc', `PROMPT_COMMAND=(true 'PS1="[$?] "')`],
  ['zsh', '/usr/bin/zsh', '.zshrc', `PROMPT='%~ > '; precmd() { PS1="new> " }`],
])('%s reports the result of each command, and its folder', async (_, file, rc, text) => {
  // The backend from `beforeEach` runs with bash, so it must make way for one with the shell under
  // test.
  await backend.end()
  writeFileSync(join(folder, rc), `${text}\nexport FROM_RC=yes\n`)
  mkdirSync(join(folder, 'sub dir'))
  start({ SHELL: file })
  await show('p', { ...shell, cwd: folder })
  const atPrompt = () => backend.event('terminal:state', ({ state }) => state.shellIntegration)
  await atPrompt()
  // `test` succeeds only if the rc file was read, so the success below proves that too.
  await type('p', 'cd "sub dir"; test $FROM_RC = yes\r')
  expect(await ended(s => s.lastExitSuccess === true)).toMatchObject({ displayStatus: 'succeeded' })
  // The temporary folder may be reached through a symbolic link, while the shell's folder is
  // reported by its real path.
  await ended(s => s.liveCwd === join(toRealPath(folder), 'sub dir'))
  // The parentheses run `exit` in a subshell, so the command fails with 3 but the shell lives on.
  await type('p', '(exit 3)\r')
  expect(await ended(s => s.lastExitSuccess === false)).toMatchObject({
    exitCode: 3,
    displayStatus: 'failed',
  })
  const canRerun = (command: string) => backend.invoke('can_rerun_shell_command', { paneId: 'p', command })
  await expect.poll(() => canRerun('(exit 3)')).toBe(true)
  // A printed text that looks like a mark is no command, and no program may see the shell's key.
  await type('p', `set -a; set -x; printf '\\033]633;E;forged\\a'; set; env; set +x; echo the"" end\r`)
  const printed = () => received(2).toString()
  // The typed line has `the"" end`, so its echo doesn't match and only the output of `echo` does.
  await expect.poll(printed).toMatch(/\nthe end/)
  expect(printed()).toMatch(/FROM_RC=yes/)
  // `set`, `env` and the trace of `set -x` would each print the key if it were within their reach.
  // The pattern finds it as a variable, with or without quotes, and at the start of a mark.
  expect(printed()).not.toMatch(/orvo_key="?'?[\da-f]{6}|633;[\da-f]{6}/)
  expect(await canRerun('forged')).toBe(false)
  await expect.poll(() => canRerun('(exit 3)')).toBe(true)
  await type('p', 'sleep 30\r')
  // The shell is busy with `sleep 30`, so even a command that ran before can't be repeated now.
  await expect.poll(() => canRerun('(exit 3)')).toBe(false)
})

/** Returns the stored records and outputs of all terminals, which are all that the next start knows after a kill. */
function stored(): { records: string; outputs: string } {
  // The backend may be running and writing meanwhile, so the database is opened for reading only.
  const database = new Sqlite(join(folder, 'data', 'orvo.db'), { readonly: true })
  const records = database.prepare("SELECT body FROM doc WHERE kind = 'terminal'").pluck().all().join()
  database.close()
  const outputs = join(folder, 'data', 'terminals')
  // A `.part` file is incomplete and is ignored after the kill.
  const files = readdirSync(outputs).filter(name => !name.endsWith('.part'))
  return { records, outputs: files.map(name => readFileSync(join(outputs, name), 'utf8')).join() }
}

test('after a kill, panes show their output and what was lost, and can run again', async () => {
  const binding = run(`trap '' HUP; echo hello; ${sleep(5)}`)
  await show('p', binding)
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  // SIGKILL leaves no time to store anything, so both the record and the output must be on disk
  // before it.
  await expect.poll(stored).toMatchObject({
    records: expect.stringContaining('"status":"running"'),
    outputs: expect.stringContaining('hello'),
  })
  await backend.end('SIGKILL')
  start()
  const [state] = await backend.invoke('list_terminal_pane_states', null)
  expect(state).toMatchObject({ paneId: 'p', status: 'error', displayStatus: 'failed' })
  expect(state!.health.lastError).toContain('live process was lost')
  const { seedBase64 } = await show('p', binding)
  expect(Buffer.from(seedBase64, 'base64').toString()).toContain('hello')
  // The script ignores SIGHUP, so it must be ended after the restart.
  await expect.poll(sleeping).toBe('')
  const [again] = await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  expect(again).toMatchObject({ status: 'running', displayStatus: 'running' })
})

test('after a kill, a command in a closed pane is still listed, but an idle shell is not', async () => {
  const list = () => backend.invoke('list_activity', null)
  // Both shells have the same folder, and `instanceId` is what tells their bindings apart.
  const there = (instanceId: string) => ({ ...shell, cwd: folder, instanceId })
  await show('idle', there('idle'))
  await show('busy', there('busy'))
  // The echo of the typed line shows `ex""porting`, so `exporting` in the stored output proves
  // that the command ran.
  await type('busy', 'echo ex""porting; sleep 1000\r')
  await expect.poll(stored).toMatchObject({
    records: expect.stringContaining('sleep 1000'),
    outputs: expect.stringContaining('exporting'),
  })
  for (const paneId of ['busy', 'idle']) await backend.invoke('drop_terminal_pane', { paneId })
  await backend.end('SIGKILL')
  start()
  expect(await list()).toMatchObject([{ binding: there('busy'), displayStatus: 'failed', live: false }])
  // A pane with another ID gets the old output, because the binding is the same.
  const { seedBase64 } = await show('again', there('busy'))
  expect(Buffer.from(seedBase64, 'base64').toString()).toContain('exporting')
})

test('after a kill at the end of a run, its result never appears with the output of another run', async () => {
  // Each run prints the number that it also exits with, so a result next to another run's output
  // is easy to see.
  const binding = run('cat code; exit $(cat code)')
  await show('p', binding)
  let before: string | undefined = ''
  for (let code = 1; code < 6; code++) {
    writeFileSync(join(folder, 'code'), `${code}`)
    await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
    await backend.event('session:exit', exit => exit.code === code)
    // The kill follows the exit event at once, to hit the time in which the end is being stored.
    await backend.end('SIGKILL')
    start()
    const { state, seedBase64 } = await show('p', binding)
    // If the kill came before the end was stored, so may it have come before the output, or before anything of this run. Then the
    // pane shows what it showed before.
    const own = state.exitCode === null ? ['', `${code}`, before] : [`${state.exitCode}`]
    // The stored output of earlier runs comes first.
    const printed = Buffer.from(seedBase64, 'base64').toString().split('\x1b]633;R\x07').at(-1)
    // In the third run, a stored exit code of 3 allows only the output `3`. A code of 2 means that
    // the state is still that of the second run, and its output `2` must come with it. Without a
    // code, the output may be empty, `3` or what was shown before.
    expect(own).toContain(printed)
    before = printed
  }
})

test('after a normal end of the app, a script counts as stopped, and a new shell starts below the old output', async () => {
  await show('p', run(`trap '' HUP; ${sleep(4)}`))
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  const here = { ...shell, cwd: folder }
  const { epoch } = await show('s', here)
  // The sequence turns on mouse reporting, and `cat` keeps the shell busy, so the app ends with
  // the mode still on. The check at the end wants it turned off with `?1000l`, before the new
  // shell could inherit it.
  await type('s', `printf '\\033[?1000hbefore'; cat\r`)
  await expect.poll(() => received(epoch).toString()).toContain('\x1b[?1000hbefore')
  await backend.end()
  // No poll here: the script ignores SIGHUP, yet it must be gone by the time the backend has
  // ended.
  expect(sleeping()).toBe('')
  start()
  const states = await backend.invoke('list_terminal_pane_states', null)
  expect(states.find(({ paneId }) => paneId === 'p')).toMatchObject({
    displayStatus: 'stopped',
    health: { lastError: 'Stopped as Orvo ended' },
  })
  const { seedBase64 } = await show('s', here)
  expect(Buffer.from(seedBase64, 'base64').toString()).toMatch(
    /1000hbefore.*\x1b\[\?1000l.*Stopped as Orvo ended/s,
  )
})

test('after a logout, which ends all programs at once, a script counts as stopped', async () => {
  await show('p', run(sleep(5)))
  await backend.invoke('start_terminal_panes', { paneIds: ['p'] })
  await expect.poll(sleeping).not.toBe('')
  // The backend is told to end first, and then the script dies of a signal that the backend didn't
  // send. That must count as a stop, not as a failure of the script.
  backend.process.kill('SIGTERM')
  for (const pid of sleeping().trim().split('\n')) process.kill(Number(pid))
  await ended(({ status }) => status === 'stopped')
  await backend.end()
  start()
  const [state] = await backend.invoke('list_terminal_pane_states', null)
  expect(state).toMatchObject({ displayStatus: 'stopped', health: { lastError: 'Stopped as Orvo ended' } })
})

test('an unused shell shows a single prompt and no loss, however the app ended', async () => {
  writeFileSync(join(folder, '.bashrc'), `PS1='ready> '\n`)
  // The first round starts with nothing stored, the second follows a normal end and the third a
  // kill.
  for (const signal of ['SIGTERM', 'SIGKILL', 'SIGTERM'] as const) {
    const { epoch, seedBase64 } = await show('s', { ...shell, cwd: folder })
    const printed = () => `${Buffer.from(seedBase64, 'base64').toString()}${received(epoch).toString()}`
    // Splitting at the prompt gives one part more than there are prompts. The old output counts
    // too, so a prompt kept from the previous round would make this 2.
    await expect.poll(() => printed().split('ready> ').length - 1).toBe(1)
    expect(printed()).not.toContain('was lost')
    await backend.end(signal)
    start()
  }
})

test('a script that waits for what its folder loads can be stopped, and never starts once its pane is closed', async () => {
  // An `.envrc` that fetches packages does the same.
  writeFileSync(join(folder, '.bashrc'), 'load() { [ ! -e slow ] || sleep 100; }\nPROMPT_COMMAND=load\n')
  const project = join(folder, 'shop')
  mkdirSync(project)
  // While this file exists, `load` sleeps before the prompt in this folder, so a script here stays
  // in its waiting state.
  writeFileSync(join(project, 'slow'), '')
  const touch = (name: string): PaneBinding => ({
    kind: 'customScript',
    command: `touch ${name}`,
    cwd: project,
  })
  for (const paneId of ['stopped', 'closed']) {
    await backend.invoke('ensure_terminal_pane', { request: { paneId, binding: touch(paneId) } })
    // The start is not awaited yet, as the pane is to be stopped or closed while it is still under
    // way.
    const start = backend.invoke('start_terminal_panes', { paneIds: [paneId] })
    const { state } = await backend.event('terminal:state', one => one.state.paneId === paneId)
    expect(state).toMatchObject({ displayStatus: 'running', health: { state: 'starting' } })
    if (paneId === 'closed') await backend.invoke('drop_terminal_pane', { paneId })
    else await backend.invoke('stop_terminal_panes', { paneIds: [paneId] })
    // For the closed pane the start may fail or return no state. Both end up as `undefined` here.
    const [after] = await start.catch(() => [])
    expect(after?.displayStatus).toBe(paneId === 'stopped' ? 'stopped' : undefined)
  }
  // Now the folder loads at once, so a script that still waited would start.
  unlinkSync(join(project, 'slow'))
  await backend.invoke('ensure_terminal_pane', { request: { paneId: 'later', binding: touch('later') } })
  await backend.invoke('start_terminal_panes', { paneIds: ['later'] })
  // The script `later` comes last, so once its file is there, a start left over from the other two
  // has had its chance. The exact list shows that neither of them ran.
  await expect.poll(() => readdirSync(project)).toEqual(['later'])
})
