/*
 * Checks the launchers that are created on macOS and Windows, and which launchers of the browser
 * are deleted. The tests can run on any system: `process.platform` is replaced, the home folder is
 * a temporary one, and programs are recorded instead of started. Each test therefore sets its
 * platform before it calls the code, and `afterEach` restores it.
 */
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installOnMac, installOnWindows, removeBrowserLaunchers } from './launchers.ts'
import { APP_ID } from './runtime/app-identity.ts'

/** The programs of macOS that were started, with the home folder written as "~", and the one that fails. */
const system = vi.hoisted(() => ({ started: [] as string[], failing: '' }))
vi.mock('node:child_process', async original => ({
  ...(await original<object>()),
  execFile: vi.fn<(program: string, args: string[], done: (error: Error | null) => void) => void>(
    (program, args, done) => {
      // Only the last part of a program's path is recorded, so the list doesn't depend on where
      // `lsregister` is.
      system.started.push([program.split('/').at(-1), ...args].join(' ').replaceAll(home, '~'))
      // The argument after `-o` is the application's path. The other programs leave no files
      // behind.
      if (program === 'osacompile') mkdirSync(join(args[1]!, 'Contents'), { recursive: true })
      done(program === system.failing ? new Error(`${program} failed`) : null)
    },
  ),
}))

let home: string
const { platform } = process
/**
 * `process.platform` is read-only, so it must be redefined rather than assigned.
 */
const become = (name: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value: name })
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('APPDATA', join(home, 'Roaming'))
})
afterEach(() => {
  become(platform)
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

test('macOS gets an application that starts Orvo, also if a step failed the first time', async () => {
  become('darwin')
  system.failing = 'plutil'
  await expect(installOnMac(['/bin/zsh', 'main.js'], 'icon.png')).rejects.toThrow('plutil failed')
  system.failing = ''
  // This empties the list, but not the mock's own count of calls, which is used at the end.
  system.started.length = 0
  await installOnMac(['/bin/zsh', 'main.js'], 'icon.png')
  await installOnMac(['/bin/zsh', 'main.js'], 'icon.png')
  const [app, plist] = ['~/Applications/Orvo.app', '~/Applications/Orvo.app/Contents/Info.plist']
  // Signing comes after all changes to the bundle, as a later change would invalidate the
  // signature.
  expect(system.started).toEqual([
    `osacompile -o ${app} ~/Library/Application Support/Orvo/new-open-link.applescript`,
    `rm -f ${app}/Contents/Resources/Assets.car`,
    `sips -s format icns icon.png --out ${app}/Contents/Resources/applet.icns`,
    `plutil -replace CFBundleIdentifier -string app.orvo.Orvo ${plist}`,
    `plutil -replace LSUIElement -bool true ${plist}`,
    `plutil -replace CFBundleURLTypes -json [{"CFBundleURLName":"Orvo","CFBundleURLSchemes":["orvo"]}] ${plist}`,
    `codesign --force --sign - ${app}`,
    `lsregister -f ${app}`,
  ])
  // The first attempt stops at its fourth program, `plutil`, the second runs all 8, and the third
  // starts nothing: 4 + 8 + 0 = 12.
  expect(execFile).toHaveBeenCalledTimes(12)
})

test("the Start menu's entry has the whole command, also if the person is called Zoë", async () => {
  become('win32')
  await installOnWindows(['wscript.exe', '//B', 'C:\\Zoë\\start.js', 'node.exe'], 'C:\\icon.png')
  const source = readFileSync(join(home, 'Roaming', 'Orvo', 'start-menu.js'), 'utf8')
  expect(source).toContain(String.raw`entry.IconLocation = "C:\\icon.ico,0"`)
  expect(source).toContain(String.raw`entry.Arguments = "\"//B\" \"C:\\Zo\u00eb\\start.js\" \"node.exe\""`)
})

test.each<[NodeJS.Platform, string, string, BufferEncoding]>([
  ['darwin', 'Applications', '.app/Contents/Info.plist', 'utf8'],
  ['win32', 'Roaming/Microsoft/Windows/Start Menu/Programs', '.lnk', 'utf16le'],
])("on %s, only the browser's own launcher of Orvo's page is deleted", (name, folder, ending, encoding) => {
  become(name)
  const launchers = ['Chrome Apps/Orvo', 'Chrome Apps/Notes', 'Orvo'].map(app =>
    join(home, folder, app + ending),
  )
  for (const [index, path] of launchers.entries()) {
    mkdirSync(dirname(path), { recursive: true })
    // Only the first launcher contains Orvo's app ID. The second is in the same folder with
    // another ID, and the third has Orvo's name but is outside `Chrome Apps`; both must stay.
    writeFileSync(path, `--app-id=${index === 0 ? APP_ID : 'other'}`, encoding)
  }
  removeBrowserLaunchers()
  expect(launchers.map(path => existsSync(path))).toEqual([false, true, true])
})
