import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { desktopEntry, linkLauncher } from './link-handler.ts'

test.each([
  ['/opt/orvo/main.js', '/opt/orvo/main.js'],
  ['/home/a b/100%/main.js', '"/home/a b/100%%/main.js"'],
  ['/home/"$(reboot)`/main.js', '"/home/\\\\"\\\\$(reboot)\\\\`/main.js"'],
])('a program at %s is started as it is named', (path, quoted) => {
  expect(desktopEntry(['/usr/bin/node', path])).toContain(`\nExec=/usr/bin/node ${quoted} %u\n`)
})

test.each([
  ['to Orvo', process.execPath],
  ['also after its Node.js was removed', '/opt/node-22.1/bin/node'],
])('a link is passed on correctly %s', (_, node) => {
  const odd = `/home/a b/it's "$(reboot)\`/100%/main.js`
  const launcher = linkLauncher([node, '-p', 'JSON.stringify(process.argv.slice(1))', odd])
  const printed = execFileSync('/bin/sh', ['-c', launcher, 'open-link.sh', 'orvo://a?b=c&d=$e'])
  expect(JSON.parse(String(printed))).toEqual([odd, 'orvo://a?b=c&d=$e'])
})
