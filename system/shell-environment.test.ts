/*
 * Starts the shells installed on this computer with start-up files in a temporary home folder, and
 * compares what `readShellEnvironment` returns with what those files set. Each test writes its
 * files first and then asks through `askIn`, which takes its values from the stubbed
 * `process.env`. In the first two tests, a row whose shell isn't installed passes without a check.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findProgram } from './programs.ts'
import { readShellEnvironment } from './shell-environment.ts'

const { platform } = process
let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('ORVO_PROFILE', home)
  // If this were set, zsh would look for its files there instead of in the home folder.
  vi.stubEnv('ZDOTDIR', undefined)
  vi.stubEnv('PATH', `/first:${process.env.PATH}`)
  // Terminals on macOS open login shells, and there bash reads only this file.
  write('.bash_profile', '. ~/.bashrc\n')
  // Without this folder, fish would go on to write there after its end.
  mkdirSync(join(home, '.local/share/fish/generated_completions'), { recursive: true })
})
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: platform })
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})
function write(file: string, text: string): void {
  mkdirSync(dirname(join(home, file)), { recursive: true })
  writeFileSync(join(home, file), text)
}
/** Asks like a desktop's menu, which starts Orvo without the variables of a terminal. */
function askIn(folder: string, shell: string, limitMs?: number) {
  const { HOME, ORVO_PROFILE, PATH } = process.env
  return readShellEnvironment(folder, { HOME, ORVO_PROFILE, PATH, SHELL: findProgram(shell)! }, { limitMs })
}

/** Like nvm, adds the folder of a chosen version, and greets. */
const VERSIONS = `umask 027
export TOOLS="$HOME/tools 'é'"
use() { PATH="$TOOLS/bin:$PATH"; }
use
export LINES_OF_TEXT='one
two=2'
export GPG_TTY=$(tty)
echo "Good morning!"
`
// On macOS the shell gets "-l", so there the tools stand in files that only login shells read.
// `two=2` is the second line of a value, and would be lost from it if the output were split into
// lines.
test.each([
  ['linux', 'bash', '.bashrc', `[ -z "$PS1" ] && return\n${VERSIONS}`],
  ['linux', 'bash', '.bashrc', `case $- in *i*) ;; *) return ;; esac\n${VERSIONS}`],
  ['darwin', 'bash', '.bash_profile', VERSIONS],
  ['linux', 'zsh', '.zshrc', `[[ -o interactive ]] || return\n${VERSIONS}`],
  ['darwin', 'zsh', '.zprofile', VERSIONS],
])('on %s, in %s, tools are found that %s adds', async (system, shell, file, text) => {
  if (!findProgram(shell)) return
  Object.defineProperty(process, 'platform', { value: system })
  write(file, text)
  const { umask, variables: found } = (await askIn(home, shell))!
  expect(umask).toBe(0o027)
  expect(found).toMatchObject({ TOOLS: `${home}/tools 'é'`, LINES_OF_TEXT: 'one\ntwo=2' })
  expect(found.PATH).toContain(`${home}/tools 'é'/bin:`)
  // The pattern for the shell's own variables doesn't contain `ORVO_PROFILE`, so
  // `personEnvironment` has to drop it.
  for (const name of ['ORVO_PROFILE', 'PWD', 'GPG_TTY', 'TMUX', 'TERM'])
    expect(found).not.toHaveProperty(name)
})

/** How mise, fnm and direnv look for the version that a folder chooses: when the prompt is about to appear. */
const HOOKS: Readonly<Record<string, [file: string, text: string]>> = {
  bash: ['.bashrc', 'look() { export NODE=$(cat .nvmrc); }; PROMPT_COMMAND="look;$PROMPT_COMMAND"\n'],
  zsh: ['.zshrc', 'look() { export NODE=$(cat .nvmrc) }; precmd_functions+=(look)\n'],
  fish: [
    '.config/fish/config.fish',
    'if status is-interactive; function look --on-event fish_prompt; set -gx NODE (cat .nvmrc); end; end\n',
  ],
}
test.each([
  ['bash', ''],
  ['zsh', ''],
  ['fish', ''],
  ['fish', '[[ -z ${BASH_EXECUTION_STRING} ]] && exec fish'],
  ['zsh', 'exec zsh -l'],
  ['bash', '[ -z "$TMUX" ] && exec tmux'],
])('%s has the version that the folder chooses, also if .bashrc ends with "%s"', async (shell, last) => {
  if (!findProgram(shell)) return
  const [file, text] = HOOKS[shell]!
  // As this isn't in the home folder, the hook finds it only if it runs in the asked folder.
  write('shop/.nvmrc', '18')
  write(file, text)
  // For bash, this replaces the file just written, so the hook is repeated. For fish and zsh, bash
  // sets `FIRST`, which must survive the second question to the shell that took its place.
  if (last) write('.bashrc', `${shell === 'bash' ? text : ''}export FIRST=1\n${last}\n`)
  const found = await askIn(join(home, 'shop'), last ? 'bash' : shell)
  expect(found?.variables).toMatchObject({ NODE: '18', ...(last && { FIRST: '1' }) })
})

// The first two never end and are killed at the limit. The others end before a mark is printed, so
// null comes from the closed output.
test.each([
  ['hangs', 'sleep 100'],
  ['asks', 'until read answer </dev/tty; do sleep 0.1; done; : "${answer:?}"'],
  ['fails', 'exit 1'],
  ['replaces the shell', 'exec true'],
])('a start-up file that %s tells nothing', async (_, text) => {
  write('.bashrc', `[ -z "$PS1" ] && return\n${text}\n`)
  expect(await askIn(home, 'bash', 1000)).toBe(null)
})
