import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Window } from 'happy-dom'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setLaunchAtLogin } from './launch-at-login.ts'

let home: string
let agents: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-login-'))
  agents = join(home, 'Library', 'LaunchAgents')
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  const print = 'console.log(JSON.stringify([process.env.ORVO_PROFILE ?? null, ...process.argv.slice(1)]))'
  const host = ['-e', print, `/Users/zoë/R&D <new>/it's "$HOME"/main.js`]
  const env = { HOME: home, SHELL: '/bin/bash', ORVO_PROFILE: undefined }
  const given = { VELMORA_HOST_EXECUTABLE: process.execPath, VELMORA_HOST_ARGS: JSON.stringify(host) }
  for (const [name, value] of Object.entries({ ...env, ...given })) vi.stubEnv(name, value)
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

/** Reads a file for launchd, which is XML. */
function readAgent(file: string) {
  const { DOMParser } = new Window()
  const [dict] = new DOMParser()
    .parseFromString(readFileSync(file, 'utf8'), 'text/xml')
    .getElementsByTagName('dict')
  const parts = [...dict!.children]
  const valueOf = (key: string) => parts[parts.findIndex(({ textContent }) => textContent === key) + 1]!
  const command = [...valueOf('ProgramArguments').children].map(({ textContent }) => textContent)
  const [label, type] = ['Label', 'ProcessType'].map(key => valueOf(key).textContent)
  return { label, type, startsAtLogin: valueOf('RunAtLoad').tagName, command }
}
/** Starts a program as launchd does at the login: without a terminal, a language and the folders of the person's own tools. */
const startAtLogin = ([program, ...args]: string[]): unknown =>
  JSON.parse(
    execFileSync(program!, args, {
      cwd: '/',
      encoding: 'utf8',
      env: { HOME: home, SHELL: '/bin/bash', PATH: '/usr/bin:/bin:/usr/sbin:/sbin' },
    }),
  )

// launchd reads the folder at each login, so no `launchctl` is called. That would open a second Orvo at once.
test.each([
  ['app.orvo.Orvo', null],
  ['app.orvo.Orvo.ff0d47be', '/Users/zoë/other'],
])(
  'on macOS, launchd starts Orvo at the login by %s, for as long as the person wants',
  async (label, profile) => {
    vi.stubEnv('ORVO_PROFILE', profile ?? undefined)
    const file = join(agents, `${label}.plist`)
    setLaunchAtLogin(true)
    await expect.poll(() => existsSync(agents) && readdirSync(agents)).toEqual([`${label}.plist`])
    const { command, ...others } = readAgent(file)
    expect(others).toEqual({ label, type: 'Interactive', startsAtLogin: 'true' })
    // A login shell has the `PATH` of the person's tools.
    const own = profile ? ['/usr/bin/env', `ORVO_PROFILE=${profile}`] : []
    expect(command.slice(0, own.length + 2)).toEqual([...own, '/bin/bash', '-lc'])
    expect(startAtLogin(command)).toEqual([profile, `/Users/zoë/R&D <new>/it's "$HOME"/main.js`])
    setLaunchAtLogin(false)
    await expect.poll(() => readdirSync(agents)).toEqual([])
  },
)

test('on macOS, the file of an earlier version is replaced, and has the rights without which launchd ignores it', async () => {
  const file = join(agents, 'app.orvo.Orvo.plist')
  mkdirSync(agents, { recursive: true })
  writeFileSync(
    file,
    `<plist version="1.0"><dict><key>Label</key><string>${'old'.repeat(1000)}</string></dict></plist>\n`,
  )
  chmodSync(file, 0o664)
  setLaunchAtLogin(true)
  await expect.poll(() => statSync(file).mode & 0o777).toBe(0o644)
  expect(readAgent(file)).toMatchObject({ label: 'app.orvo.Orvo', type: 'Interactive' })
  expect(readFileSync(file, 'utf8')).toMatch(/<\/plist>\n$/)
})
