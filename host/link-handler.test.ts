/*
 * Proves that the commands handed to the desktop and to shells carry odd paths and links through
 * unchanged. The first group compares generated text, and the second really runs the launcher with
 * `/bin/sh`. The last registers the handler in a throwaway home and asks the desktop's own tool
 * which entry opens the links.
 */
import { execFileSync } from 'node:child_process'
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { findProgram } from '@system/programs.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { desktopEntry, linkLauncher, registerLinkHandler } from './link-handler.ts'

// `%` is doubled because it begins a field code such as `%u`. A quote, dollar or backtick gets two
// backslashes in the file: one level for the quoting of `Exec`, one for the entry's string values.
test.each([
  ['/opt/orvo/main.js', '/opt/orvo/main.js'],
  ['/home/a b/100%/main.js', '"/home/a b/100%%/main.js"'],
  ['/home/"$(reboot)`/main.js', '"/home/\\\\"\\\\$(reboot)\\\\`/main.js"'],
])('a program at %s is started as it is named', (path, quoted) => {
  expect(desktopEntry(['/usr/bin/node', path])).toContain(`\nExec=/usr/bin/node ${quoted} %u\n`)
})

const REMOVED = '/opt/node-22.1/bin/node'
const FISH = findProgram('fish')
test.each<[string, string, string]>([
  ['to Orvo', process.execPath, '/bin/sh'],
  ['also after its Node.js was removed', REMOVED, '/bin/bash'],
  ...(FISH ? [['to the Node.js that fish finds', REMOVED, FISH] as [string, string, string]] : []),
])('a link is passed on correctly %s', (_, node, shell) => {
  const odd = `/home/a b/it's "$(reboot)\`/100%/main.js`
  // With `-p`, Node.js prints the arguments it received as JSON, so any splitting or expansion by
  // a shell shows in the comparison.
  const launcher = linkLauncher([node, '-p', 'JSON.stringify(process.argv.slice(1))', odd])
  // `open-link.sh` becomes `$0`, which leaves only the link in the launcher's `"$@"`.
  const printed = execFileSync('/bin/sh', ['-c', launcher, 'open-link.sh', 'orvo://a?b=c&d=$e'], {
    env: { ...process.env, SHELL: shell },
  })
  expect(JSON.parse(String(printed))).toEqual([odd, 'orvo://a?b=c&d=$e'])
})

test.runIf(process.platform === 'linux' && findProgram('xdg-mime'))(
  "the desktop finds Orvo for its links, and the person's own list of programs stays as it is",
  () => {
    // `xdg-mime` fails in homes with a blank in their path, which the usual folder of tests has.
    const home = mkdtempSync('/tmp/orvo-links-')
    onTestFinished(() => rmSync(home, { recursive: true }))
    const list = join(home, '.config', 'mimeapps.list')
    mkdirSync(join(home, '.config'))
    writeFileSync(join(home, 'own-list'), '[Default Applications]\ntext/html=web.desktop\n\n\n# mine\n')
    symlinkSync('../own-list', list)
    vi.stubEnv('HOME', home)
    registerLinkHandler(['/opt/orvo/main.js'], { icon: 'orvo', windowClass: 'Orvo' })
    const found = execFileSync('xdg-mime', ['query', 'default', 'x-scheme-handler/orvo'], {
      encoding: 'utf8',
    })
    vi.unstubAllEnvs()
    // An unchanged link target shows that the list wasn't replaced by a regular file.
    expect([found, readlinkSync(list)]).toEqual(['orvo-links.desktop\n', '../own-list'])
    expect(readFileSync(list, 'utf8')).toContain('\n\n\n# mine\n')
  },
)
