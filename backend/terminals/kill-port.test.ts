import { expect, test } from 'vitest'
import { readNetstat } from './kill-port.ts'

test('netstat output in any language gives the process that listens on a port', () => {
  const table = [
    '  Proto  Lokale Adresse         Remoteadresse          Status           PID',
    '  TCP    0.0.0.0:3000           0.0.0.0:0              ABHÖREN         4120',
    '  TCP    127.0.0.1:13000        0.0.0.0:0              ABHÖREN         7',
    '  TCP    127.0.0.1:3000         127.0.0.1:51022        HERGESTELLT     5',
    '  TCP    [::]:3000              [::]:0                 ABHÖREN         4120',
    '  UDP    0.0.0.0:3000           *:*                                    9',
  ]
  expect(readNetstat(table.join('\r\n'), 3000)).toEqual([4120])
})
