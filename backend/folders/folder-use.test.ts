import { expect, test } from 'vitest'
import { readOpenFiles } from './folder-use.ts'

test('finds where programs run from the output of `lsof`', () => {
  const text = `p10 R1 czsh fcwd n/home/me/shop f0 n/dev/ttys001
p11 R1 czsh fcwd n/home/me
p12 R11 cnode fcwd n/home/me/shop/web ftxt n/usr/bin/node f20 n*:3000`.replaceAll(' ', '\n')
  expect(readOpenFiles(text)).toMatchObject([
    { pid: 10, name: 'zsh', folder: '/home/me/shop', isWaiting: true },
    { pid: 11, isWaiting: false },
    { pid: 12, name: 'node', folder: '/home/me/shop/web', files: ['/usr/bin/node'], isWaiting: false },
  ])
})
