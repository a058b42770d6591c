import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { viewerOf } from '@system/opening.ts'
import type { Backend } from '../service.ts'
import { createOpenHandlers } from './open-local.ts'

test.runIf(process.platform === 'linux')('reports when the desktop cannot open a file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-open-'))
  vi.stubEnv('PATH', folder)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const { open_path: open } = createOpenHandlers({} as Backend)
  const openWith = (script: string) => {
    writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, 'xdg-open'), 0o755)
    return open!({ path: folder })
  }
  await expect(openWith('exit 3')).rejects.toThrow('No program was found that opens')
  await expect(openWith('exit 0')).resolves.toBeNull()
})

test('on macOS, an editor opens the line by the command that its application brings along', async () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-mac-')))
  const opened = join(home, 'opened')
  for (const name of ['Cursor', 'Visual Studio Code - Insiders', 'Visual Studio Code']) {
    const programs = join(home, 'Applications', `${name}.app`, 'Contents/Resources/app/bin')
    mkdirSync(programs, { recursive: true })
    writeFileSync(join(programs, 'code'), `#!/bin/sh\necho "${name}: $*" > "${opened}"\n`, { mode: 0o755 })
  }
  vi.stubEnv('HOME', home)
  vi.stubEnv('PATH', '/bin')
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  onTestFinished(() => {
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  })
  const backend = { database: { documents: { get: () => ({}) } } } as unknown as Backend
  const request = { path: home, line: 12, column: null }
  await createOpenHandlers(backend).open_in_editor!({ request })
  const read = () => readFileSync(opened, { encoding: 'utf8', flag: 'a+' })
  await expect.poll(read).toBe(`Visual Studio Code: --goto ${home}:12\n`)
})

const PROJECT_FILES = ['run.command', 'run.bat', 'run.desktop', 'run', 'main.c', 'picture.png', 'read.md']
test.each([
  ['darwin', 'open -t', 'open'],
  ['win32', 'notepad', 'explorer'],
  ['linux', 'gtk-launch editor.desktop', 'xdg-open'],
])('on %s opening a project file never runs it', async (platform, asText, asDocument) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-view-')))
  writeFileSync(join(folder, 'xdg-mime'), '#!/bin/sh\necho editor.desktop', { mode: 0o755 })
  for (const name of PROJECT_FILES) writeFileSync(join(folder, name), '')
  symlinkSync('run.command', join(folder, 'link.png'))
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform)
  onTestFinished(() => {
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const start = async (name: string) => (await viewerOf(join(folder, name)))!.join(' ')
  const [text, document] = [asText, asDocument].map(
    opener => (name: string) => `${opener} ${join(folder, name)}`,
  )
  expect(await Promise.all([...PROJECT_FILES, 'link.png'].map(start))).toEqual([
    ...PROJECT_FILES.slice(0, 5).map(text!),
    ...PROJECT_FILES.slice(5).map(document!),
    text!('run.command'),
  ])
})
