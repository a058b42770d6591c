import { expect, test } from 'vitest'
import { linkHandlerEntry } from './link-handler.ts'

test.each([
  ['/opt/orvo/main.js', '/opt/orvo/main.js'],
  ['/home/a b/100%/main.js', '"/home/a b/100%%/main.js"'],
  ['/home/"$(reboot)`/main.js', '"/home/\\\\"\\\\$(reboot)\\\\`/main.js"'],
])('a program at %s is started as it is named', (path, quoted) => {
  expect(linkHandlerEntry(['/usr/bin/node', path])).toContain(`\nExec=/usr/bin/node ${quoted} %u\n`)
})
