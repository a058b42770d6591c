/*
 * Gives `process.platform` the name of another system and checks which programs, folders and
 * command lines are then chosen. Before each test, a new home folder is made and `PATH` is set to
 * its `bin` alone, so `install` decides which programs a search of `PATH` can find. The files and
 * the platform must be in place before a function is asked. `describeSystem` gathers the answers
 * in one object, which is compared as a whole for each system.
 */
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { choose, findBrowser } from './browsers.mjs'
import { isForbiddenByPerson } from './files.ts'
import { startOfNotice } from './notices.ts'
import { openerOf, openerOfAddress } from './opening.ts'
import { START_OR_SUCCESSOR, withoutTerminal } from './own-start.ts'
import { applicationData, isSamePlace, toRealPath } from './places.ts'
import { byPlainShell } from './plain-shell.ts'
import { readProcess } from './processes.ts'
import { findProgram, startOf, startsIn } from './programs.ts'
import { byOwnShell, findOwnShell, programHere, quoteWord, terminalArguments } from './shells.ts'
import { meetingPlaces } from './sockets.ts'

const { platform } = process
let home: string
function install(path: string, text = ''): string {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  chmodSync(file, 0o755)
  return file
}
/**
 * The property can't be assigned to, so it is defined anew. Only code that reads it when called
 * follows the change: `escapesByBackslash` was set on import, and `join` keeps the separator of
 * the real system, hence `~/Roaming` in the values for Windows.
 */
const become = (name: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value: name })
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-system-'))
  // With only `bin` to search, `findOwnShell` finds neither `pwsh` nor `powershell` on Windows,
  // and falls back to `ComSpec`.
  const env = { HOME: home, PATH: join(home, 'bin'), ProgramFiles: home, APPDATA: join(home, 'Roaming') }
  for (const [name, value] of Object.entries({ ...env, ComSpec: 'cmd.exe', XDG_CONFIG_HOME: '' }))
    vi.stubEnv(name, value)
})
afterEach(() => {
  become(platform)
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

const URL = 'https://orvo.test/?a=b&c'
const HOST = ['node', 'main.js']
/** Describes everything that depends on the system, with the home folder written as "~". */
function describeSystem() {
  const own = (text: string | undefined) => text?.replaceAll(home, '~')
  const line = ({ file, args }: { file: string; args: string[] }) => own([file, ...args].join(' '))
  // Each part meets a rule of `byOwnShell` for Windows. The `rem` line is dropped, the break after
  // `&&` needs no sign, the one after `a` becomes "&", and those inside the brackets vanish, which
  // gives `&&a&(d)`. On other systems the text stays unchanged.
  const lines = `${programHere('gradlew')} ${quoteWord('build all')} &&\n  a\nrem b & c\n(\nd\n)`
  const script = byOwnShell(lines, { SHELL: '/bin/zsh' })
  return {
    browser: own(findBrowser('').path),
    terminal: [findOwnShell({ SHELL: '/bin/zsh' }), ...terminalArguments()].join(' '),
    shell: line(byPlainShell('a "b"')),
    script: line(script),
    isRunInNetwork: startsIn(script, String.raw`\\server\shop`),
    asksBeforeReading: isForbiddenByPerson({ code: 'EPERM' }),
    links: [own(openerOf(URL).join(' ')), openerOf('/a b').join(' ')],
    opened: own(withoutTerminal(HOST, { SHELL: '/bin/zsh' }).join(' ')),
    notice: startOfNotice('Hello')?.file ?? null,
    agent: line(startOf('npx', ['--yes', 'agent@1.2', 'a "b" & %PATH%'])),
    git: own(findProgram('git') ?? undefined),
    records: own(applicationData()),
    meeting: own(meetingPlaces('orvo', [home])[0]),
  }
}

// Windows can't represent the paths of the other systems.
test.skipIf(platform === 'win32').each<[NodeJS.Platform, ReturnType<typeof describeSystem>]>([
  [
    'linux',
    {
      browser: '~/bin/google-chrome',
      terminal: '/bin/zsh',
      shell: '/bin/sh -c a "b"',
      script: "/bin/zsh -lc ./gradlew 'build all' &&\n  a\nrem b & c\n(\nd\n)",
      isRunInNetwork: true,
      asksBeforeReading: false,
      links: [`xdg-open ${URL}`, 'xdg-open /a b'],
      opened: 'node main.js',
      notice: null,
      agent: 'npx --yes agent@1.2 a "b" & %PATH%',
      git: '~/bin/git',
      records: '~/.config',
      meeting: '~/.orvo',
    },
  ],
  [
    'darwin',
    {
      browser: '~/own-browser/chrome',
      terminal: '/bin/zsh -l',
      shell: '/bin/sh -c a "b"',
      script: "/bin/zsh -lc ./gradlew 'build all' &&\n  a\nrem b & c\n(\nd\n)",
      isRunInNetwork: true,
      asksBeforeReading: true,
      links: [`open ${URL}`, 'open /a b'],
      opened: `/bin/zsh -lc ${START_OR_SUCCESSOR} node main.js`,
      notice: 'osascript',
      agent: 'npx --yes agent@1.2 a "b" & %PATH%',
      git: '~/bin/git',
      records: '~/Library/Application Support',
      meeting: '~/.orvo',
    },
  ],
  [
    'win32',
    {
      browser: String.raw`~/Google\Chrome\Application\chrome.exe`,
      terminal: 'cmd.exe',
      shell: '~/Git/bin/sh.exe -c eval "unset ORVO_COMMAND; $ORVO_COMMAND"',
      script: String.raw`cmd.exe /d /s /c ".\gradlew "build all" &&a&(d)"`,
      isRunInNetwork: false,
      asksBeforeReading: false,
      links: [`rundll32 url.dll,FileProtocolHandler ${URL}`, 'explorer /a b'],
      opened: 'wscript.exe //B //E:jscript ~/Roaming/Orvo/start.js node main.js',
      notice: 'wscript.exe',
      // The quoting that remains after `cmd` and the script have parsed the line.
      agent: String.raw`cmd.exe /d /s /c ""~/bin/npx.cmd" --yes agent@1.2 ^^^"a^^^ \^^^"b\^^^"^^^ ^^^&^^^ ^^^%PATH^^^%^^^""`,
      git: '~/bin/git.exe',
      records: '~/Roaming',
      meeting: String.raw`\\.\pipe\orvo`,
    },
  ],
])('on %s all parts use what the system provides', (name, expected) => {
  for (const program of ['npx', 'npx.cmd', 'git', 'git.exe', 'google-chrome']) install(`bin/${program}`)
  // Replaces the empty `bin/git` from the loop, while `git.exe` stays empty. The script uses only
  // what `sh` has built in, because `PATH` leads to no other programs.
  install('bin/git', '#!/bin/sh\necho "$HOME/Git/mingw64/libexec/git-core"\n')
  install('Git/bin/sh.exe')
  // Outside Windows, backslashes are ordinary characters in a name, so this is a single file
  // directly in the home folder.
  install(String.raw`Google\Chrome\Application\chrome.exe`)
  become(name)
  if (name === 'darwin') choose(install('own-browser/chrome'))
  expect(describeSystem()).toEqual(expected)
})

test("on a Mac, the person's own browser is never taken", () => {
  become('darwin')
  install('Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  // Nothing was chosen in this test, so the call has to throw, with a message that contains this
  // text.
  expect(() => findBrowser('')).toThrow('npm start')
})

test.skipIf(platform === 'win32')(
  "on a Mac, an address goes to the browser's own program if that also draws Orvo's window",
  async () => {
    become('darwin')
    install('bin/osascript', '#!/bin/sh\necho "/Applications/Google Chrome.app"\n')
    const chrome = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
    expect(await openerOfAddress(URL, chrome)).toEqual([chrome, URL])
    // This program's name also begins with "Google Chrome", but it lies outside the application
    // that the script prints, so the address goes to `open`.
    expect(await openerOfAddress(URL, '/own-browser/Google Chrome for Testing')).toEqual(['open', URL])
  },
)

test.skipIf(platform === 'win32')("on a Mac, a program's name is known, however long its path is", () => {
  become('darwin')
  // The path begins after 45 characters. Cut to 79, the line would end in `/node@22/22.12`, and
  // the name would be read as `22.12` instead of `node`.
  const line = 'S 7001 1 7001 0 Sat Jan  2 18:06:49 2027     /opt/homebrew/Cellar/node@22/22.12.0/bin/node'
  // Without "-ww", macOS writes as many letters as fit into a narrow terminal.
  install(
    'bin/ps',
    `#!/bin/sh\nline="${line}"\n[ "$1" = -ww ] || line=$(printf %.79s "$line")\necho "$line"\n`,
  )
  expect(readProcess(7001)).toMatchObject({ pid: 7001, name: 'node', parent: 1 })
})

test.skipIf(platform === 'win32')(
  "the desktop's menu never starts the Node.js of a single shell, which is gone after a logout",
  async () => {
    // The folder of the single shell comes first, so a plain search of `PATH` would return its
    // `node`.
    const folders = ['fnm_multishells/7_1/bin', 'bin'].map(folder => join(home, folder))
    for (const folder of folders) {
      mkdirSync(folder, { recursive: true })
      symlinkSync(process.execPath, join(folder, 'node'))
    }
    vi.stubEnv('PATH', folders.join(':'))
    // The import at the top has already loaded `own-start.ts` with another `PATH`. Only a fresh
    // load works out `OWN_NODE` again.
    vi.resetModules()
    expect((await import('./own-start.ts')).OWN_NODE).toBe(join(home, 'bin/node'))
  },
)

describe.runIf(platform === 'linux')('a browser that can only write to its own folder', () => {
  test('is taken when there is no other, with a folder that it may write to', () => {
    const browser = install('bin/chromium', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
    const taken = findBrowser('')
    expect([taken.path, relative(home, taken.confinedTo!)]).toEqual([browser, 'snap/chromium/common'])
    // Chromium stays installed, yet this browser is now preferred, and null means that it isn't
    // bound to a folder.
    const other = install('bin/google-chrome', '#!/bin/bash\nexec /opt/google/chrome/chrome "$@"\n')
    expect(findBrowser('')).toEqual({ path: other, confinedTo: null })
  })
})

test.skipIf(platform === 'win32')('a folder has one real path, however links lead there', () => {
  // The temporary folder may itself lie behind a link, as on macOS, so the expected paths start
  // from its real path.
  const disk = join(realpathSync(home), 'disk')
  mkdirSync(join(disk, 'shop'), { recursive: true })
  symlinkSync('disk', join(home, 'code'))
  // The target doesn't exist, but the link is still followed, so `lost/file` becomes
  // `nowhere/file`.
  symlinkSync('nowhere', join(home, 'lost'))
  expect(toRealPath(`${home}/code/shop/`)).toBe(join(disk, 'shop'))
  // `new` doesn't exist yet. The part that exists is resolved, and the rest is added as it is.
  expect(toRealPath(join(home, 'code', 'new', 'file'))).toBe(join(disk, 'new', 'file'))
  expect(toRealPath(join(home, 'lost', 'file'))).toBe(join(dirname(disk), 'nowhere', 'file'))
  // The system refuses to look below this link, as it does in folders of others and on a lost disk.
  symlinkSync('circle', join(home, 'circle'))
  expect(toRealPath(join(home, 'circle', 'file'))).toBe(join(realpathSync(home), 'circle', 'file'))
  // This test doesn't call `become`, so the real system decides. On macOS, names that differ only
  // in case count as the same place.
  expect(isSamePlace(join(disk, 'Shop'), join(disk, 'shop'))).toBe(platform === 'darwin')
})
