/*
 * Checks the functions that turn the environment in which Orvo was started into the one that the
 * person's programs get. `leaveNpm`, `leaveTerminal` and `setOwnShell` change the object they are
 * given, so the tests look at that object afterwards, while `personEnvironment` returns a new one.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  formatsLanguage,
  leaveNpm,
  leaveTerminal,
  personEnvironment,
  setOwnShell,
} from './person-environment.ts'

test.skipIf(process.platform === 'win32')(
  'programs get the environment that the person had before `npm start`',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-npm-'))
    try {
      const clone = join(folder, 'orvo')
      mkdirSync(clone)
      const print = 'node -e "console.log(JSON.stringify(process.env))"'
      writeFileSync(join(clone, 'package.json'), JSON.stringify({ scripts: { start: print } }))
      const { HOME, LANG = 'C.UTF-8', PATH } = process.env
      // The relative folder in `PATH` resembles those that npm adds, but `leaveNpm` stops at the
      // first folder that isn't absolute, so this one must survive. `ORVO_PROFILE` is removed only
      // later, by `personEnvironment`.
      const own = {
        HOME,
        LANG,
        PATH: `./node_modules/.bin:${PATH}`,
        NPM_TOKEN: 'secret',
        ORVO_PROFILE: folder,
      }
      const given = execFileSync('npm', ['start', '--silent'], { cwd: clone, env: own, encoding: 'utf8' })
      const env = JSON.parse(given) as Record<string, string>
      // Without `npm_lifecycle_event`, `leaveNpm` would return early. `vi` comes from npm, since
      // `own` names no editor.
      expect(env).toMatchObject({ npm_lifecycle_event: 'start', EDITOR: 'vi' })
      leaveNpm(env)
      // The shell that npm starts sets these. On macOS it is bash, which sets more than others.
      for (const name of ['OLDPWD', 'PWD', 'SHLVL', '_']) delete env[name]
      const left = personEnvironment(env)
      expect(left).toEqual({ HOME, LANG, PATH: own.PATH, NPM_TOKEN: 'secret' })
    } finally {
      rmSync(folder, { recursive: true })
    }
  },
)

test('Volta looks for the version that a project chooses, although it has started Orvo', () => {
  // `npm_lifecycle_event` is missing, so only the part for Volta runs: it drops the folder below
  // `tools/image` and keeps `.volta/bin`.
  const env = {
    _VOLTA_TOOL_RECURSION: '1',
    PATH: ['/home/ada/.volta/tools/image/node/22.1.0/bin', '/home/ada/.volta/bin', '/bin'].join(delimiter),
  }
  leaveNpm(env)
  expect(env).toEqual({ PATH: ['/home/ada/.volta/bin', '/bin'].join(delimiter) })
})

// `GIT_ASKPASS` goes only if the variable of VS Code is there too; alone, it stays.
test.each([
  [{ TMUX: '/tmp/tmux-1000/default,812,0', TMUX_PANE: '%0', GPG_TTY: '/dev/pts/3' }, {}],
  [{ TERM: 'xterm', TERM_PROGRAM: 'Apple_Terminal', TERM_SESSION_ID: '7F3A' }, { TERM: 'xterm' }],
  [{ VSCODE_GIT_ASKPASS_MAIN: 'ask.js', GIT_ASKPASS: 'ask.sh' }, { VSCODE_GIT_ASKPASS_MAIN: 'ask.js' }],
  [{ GIT_ASKPASS: 'own-ask' }, { GIT_ASKPASS: 'own-ask' }],
])('programs ask and open nothing in the terminal in which Orvo was started: %o', (env, left) => {
  leaveTerminal(env)
  expect(env).toEqual(left)
})

test.each(['darwin', 'linux'])('on %s, programs print umlauts although no language is set', system => {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: system })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  // The first language found is kept for later calls, also across these two cases, so the pattern
  // accepts `C.UTF-8` as well as `en_US.UTF-8`.
  expect(personEnvironment({}).LANG).toMatch(/^\w+\.UTF-8$/)
  expect(personEnvironment({ LC_ALL: 'C' })).toEqual({ LC_ALL: 'C' })
})

// `LC_ALL` wins over `LC_TIME`, and that over `LANG`. `sr_RS@latin` is read up to `RS`, while
// `C.UTF-8` gives nothing because it doesn't begin with two or three small letters.
test.each([
  [{ LANG: 'de_DE.UTF-8' }, 'de-DE'],
  [{ LANG: 'en_US.UTF-8', LC_TIME: 'tr_TR.UTF-8' }, 'tr-TR'],
  [{ LANG: 'de_DE', LC_ALL: 'sr_RS@latin' }, 'sr-RS'],
  [{ LANG: 'eo' }, 'eo'],
  [{ LANG: 'C.UTF-8' }, undefined],
  [{}, undefined],
])('with %j dates are written as in %s', (env, language) => expect(formatsLanguage(env)).toBe(language))

test.skipIf(process.platform === 'win32')(
  "terminals open the account's shell if the desktop names none",
  () => {
    const env: NodeJS.ProcessEnv = {}
    setOwnShell(env)
    expect(env.SHELL).toBe(userInfo().shell)
    env.SHELL = '/bin/other'
    setOwnShell(env)
    expect(env.SHELL).toBe('/bin/other')
  },
)
