import type { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test } from 'vitest'
import { createOutputQueue } from './output-turns.ts'

/** Opens a terminal that draws slowly, or never finishes if `stalls` is set. */
function open({ stalls = false } = {}) {
  const textarea = document.body.appendChild(document.createElement('textarea'))
  let shown = ''
  let busyUntil = 0
  const terminal = {
    textarea,
    rows: 24,
    options: { scrollback: 100 },
    buffer: { active: { type: 'normal' } },
    parser: { registerCsiHandler: () => {}, registerEscHandler: () => {} },
    write(bytes: Uint8Array, done: () => void) {
      if (stalls) return
      busyUntil = Math.max(busyUntil, performance.now()) + bytes.length / 20_000
      setTimeout(() => {
        shown += new TextDecoder('latin1').decode(bytes)
        done()
      }, busyUntil - performance.now())
    },
  }
  const queue = createOutputQueue(terminal as unknown as Terminal)
  onTestFinished(() => queue.leave())
  return {
    queue,
    textarea,
    shown: () => shown,
    write: (text: string) => new Promise<void>(done => queue.write(Buffer.from(text), done)),
  }
}
/** Lines that set a title are never skipped, so all of them must arrive. */
const part = (n: number) => `\x1b]0;${n}\x07${'x'.repeat((n * 7919) % 5000)}\n`

test('the output of many terminals arrives complete and in order, even if one of them stalls', async () => {
  const stalled = open({ stalls: true })
  void stalled.write('never')
  const terminals = [open(), open(), open()]
  const parts = Array.from({ length: 150 }, (_, n) => part(n))
  await Promise.all(terminals.flatMap(({ write }) => parts.map(write)))
  for (const { shown } of terminals) expect(shown()).toBe(parts.join(''))
})

test('typed text is echoed at once while other terminals print without end', async () => {
  const typing = open()
  typing.textarea.focus()
  const others = [open(), open(), open(), open()]
  const floods = others.map(({ write }) => write(part(1).repeat(200)))
  await typing.write('a')
  expect(others.every(({ shown }) => shown().length > 500_000)).toBe(false)
  await Promise.all(floods)
})

test('lines that would scroll through are skipped, and all of them are confirmed', async () => {
  const { write, shown } = open()
  const lines = Array.from({ length: 20_000 }, (_, n) => write(`line ${n}\r\n`))
  await Promise.all(lines)
  expect(shown().length).toBeLessThan(100_000)
  expect(shown()).toMatch(/line 19998\r\nline 19999\r\n$/)
})

test('empty output is confirmed, too', async () => {
  const { shown, write } = open()
  await Promise.all([write(''), write(part(1)), write('')])
  expect(shown()).toBe(part(1))
})
