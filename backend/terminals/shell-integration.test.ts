import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findProgram } from '@system/programs.ts'
import { expect, onTestFinished, test } from 'vitest'
import { encodePromptSubmission, TELL_LINE } from '@shared/terminals/blocks/prompt-submission.ts'
import { PseudoTerminal } from './pseudo-terminal.ts'
import { prepareShell } from './shell-integration.ts'
import { ShellMarkReader } from './shell-marks.ts'

const { platform } = process
test.each(['bash', 'zsh'].filter(name => existsSync(`/bin/${name}`)))(
  'on macOS, %s reads the login files and keeps the usual history file',
  name => {
    const home = mkdtempSync(join(tmpdir(), 'orvo-shell-'))
    onTestFinished(() => {
      Object.defineProperty(process, 'platform', { value: platform })
      rmSync(home, { recursive: true })
    })
    writeFileSync(join(home, `.${name === 'zsh' ? 'z' : 'bash_'}profile`), 'TOOLS=found\n')
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    const env = { HOME: home, SHELL: `/bin/${name}`, PATH: process.env.PATH! }
    const shell = prepareShell(home, env)
    // On macOS, /etc/zshrc sets HISTFILE to a file in ZDOTDIR, so the test does the same.
    const HISTFILE = join(shell.env.ZDOTDIR ?? home, `.${name}_history`)
    const told = execFileSync(shell.file, [...shell.args, '-c', 'echo "$TOOLS $HISTFILE"'], {
      env: { ...env, ...shell.env, HISTFILE },
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    expect(String(told).trim()).toBe(`found ${home}/.${name}_history`)
  },
)

/**
 * Starts a shell that runs one command after another. `told` are the marks that it has printed since the last command, and
 * `printed` returns all else.
 */
function openShell(name: string, startFile = "PROMPT_COMMAND='true'; PS0=\n") {
  const home = mkdtempSync(join(tmpdir(), 'orvo shell-'))
  writeFileSync(join(home, '.bashrc'), startFile)
  writeFileSync(join(home, '.zshrc'), 'precmd() { true }\n')
  const env = { HOME: home, SHELL: findProgram(name)!, PATH: process.env.PATH!, LANG: 'C.UTF-8' }
  const shell = prepareShell(home, env)
  const told: string[] = []
  let output = ''
  const reader = new ShellMarkReader(shell.markKey!, ({ letter, rest }) => {
    if (letter !== 'C') told.push(letter === 'P' ? 'ready' : rest.split(';OrvoTime')[0]!)
  })
  const terminal = new PseudoTerminal({
    ...shell,
    cwd: home,
    env: { ...env, ...shell.env },
    cols: 80,
    rows: 24,
    onData: bytes => (output += reader.push(bytes).toString()),
    onExit: () => {},
  })
  onTestFinished(async () => {
    await terminal.stop()
    rmSync(home, { recursive: true, force: true })
  })
  async function run(command: string): Promise<void> {
    await expect.poll(() => told.at(-1)).toBe('ready')
    told.length = 0
    const keys = shell.prepareSuccessor!(command) ?? ''
    terminal.write(keys + encodePromptSubmission(command, { bracketedPaste: false })!)
  }
  return { told, run, printed: () => output, type: (keys: string) => void terminal.write(keys) }
}

test.each(
  [
    ['bash', 'exec $SHELL -l'],
    ['bash', 'source ~/.bashrc'],
    ['bash', 'exec zsh'],
    ['zsh', 'exec zsh'],
    ['zsh', 'exec fish'],
    ['fish', 'exec "$SHELL"'],
    ['fish', 'exec bash'],
    // fish refuses `exec` while a job is stopped, so the shell isn't replaced here.
    ['fish', `sh -c 'kill -STOP $$'\nexec bash`],
  ].filter(names => names.every(name => !/(zsh|fish)$/.test(name) || findProgram(name.split(' ').at(-1)!))),
)('%s still marks its commands after "%s"', async (name, line) => {
  const { run, told } = openShell(name)
  for (const part of line.split('\n')) await run(part)
  await run('env | grep ORVO_')
  await expect.poll(() => told).toEqual(['env | grep ORVO_', '1', 'ready'])
})

test.runIf(findProgram('fish'))(
  'fish marks its commands if the start file of bash ends with it',
  async () => {
    const { run, told } = openShell('bash', 'if [ -t 0 ]; then exec fish; fi\n')
    await run('env | grep -E "ORVO_|XDG_DATA"')
    await expect.poll(() => told).toEqual(['env | grep -E "ORVO_|XDG_DATA"', '1', 'ready'])
  },
)

test.each(['bash', 'zsh', 'fish'].filter(findProgram))(
  '%s reports the line at its prompt, however it was typed',
  async name => {
    const { told, type } = openShell(name)
    await expect.poll(() => told.at(-1)).toBe('ready')
    type(TELL_LINE)
    await expect.poll(() => told.at(-1)).toBe('')
    type('"a;b"\x01echo \x05\x1b[200~x\ny\x1b[201~')
    type(TELL_LINE)
    await expect.poll(() => told.at(-1)).toBe('echo "a\\x3bb"x\\x0ay')
  },
)

test.each(['bash', 'zsh', 'fish'].filter(findProgram))(
  'in %s, a background command does not take over the failure of the command before it',
  async name => {
    const { run, told } = openShell(name)
    await run('false')
    await run('sleep 1 &')
    await expect.poll(() => told).toEqual(['sleep 1 &', '0', 'ready'])
  },
)

test.each([
  ['bash', 'set -x'],
  ['zsh', 'set -x'],
  ['fish', 'set -g fish_trace 1'],
])('in %s, a trace shows only the commands of the person', async (name, command) => {
  if (!findProgram(name)) return
  const { run, printed, told, type } = openShell(name)
  await run(command)
  await run('echo one')
  await expect.poll(() => told.at(-1)).toBe('ready')
  type(TELL_LINE)
  await expect.poll(() => told.at(-1)).toBe('')
  expect(
    printed()
      .split('\n')
      .filter(line => line.includes('__orvo')),
  ).toEqual([])
})

// A virtual environment of Python changes the prompt in this way, and changes it back when it is left.
test('in fish, the prompt is still recognized if a function of the person wraps it', async () => {
  if (!findProgram('fish')) return
  const { run, printed, told } = openShell('fish')
  await run('function fish_prompt; echo "<$status>"; end')
  await run('functions -c fish_prompt former')
  await run('function fish_prompt; echo -n "(venv)"; former; end')
  await run('false')
  await run('functions -e fish_prompt; functions -c former fish_prompt')
  await run('false')
  await expect.poll(() => told.at(-1)).toBe('ready')
  await expect.poll(printed).toMatch(/<1>[^<]*$/)
})

test('zsh reports its prompt even if a hook of the person fails or is interrupted', async () => {
  if (!findProgram('zsh')) return
  const { run, printed, told, type } = openShell('zsh')
  await run('failing() { : ${gone:?is missing} }; precmd_functions=(failing $precmd_functions)')
  await run('false')
  await expect.poll(() => told).toEqual(['false', '1', 'ready'])
  await run('failing() { echo hook; sleep 60 }')
  await expect.poll(printed).toMatch(/hook\r\n$/)
  type('\x03')
  await expect.poll(() => told.slice(1)).toEqual(['0', 'ready'])
})
