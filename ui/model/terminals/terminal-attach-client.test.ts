import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TerminalAttachResult, TerminalInputResult } from '@shared/contract/terminals.ts'
import { TerminalAttachClient } from './terminal-attach-client.ts'

const encode = (text: string) => Buffer.from(text).toString('base64')

let screen: string
let undrawn: (() => void)[]
let autoDraw: boolean
let stream: { epoch: number; text: string; end?: number; sessionId?: string }
let attached: number
let written: string[]
let replies: TerminalInputResult[]
let sizes: string[]
let confirmed: number[]
let errors: string[]
let unheard: string
let client: TerminalAttachClient

afterEach(() => void vi.useRealTimers())
beforeEach(() => {
  vi.useFakeTimers()
  ;[screen, undrawn, autoDraw, attached, written, replies, sizes, errors] = ['', [], true, 0, [], [], [], []]
  confirmed = []
  unheard = ''
  stream = { epoch: 1, text: 'seed;' }
  client = new TerminalAttachClient(
    {
      async attach() {
        attached++
        const { epoch, text, end = text.length, sessionId = 's' } = stream
        return {
          epoch,
          sessionId,
          seedBase64: encode(text),
          seedEndOffset: end,
        } as TerminalAttachResult
      },
      async write(data) {
        const reply = replies.shift() ?? { accepted: true }
        if (reply.accepted) written.push(data)
        return reply
      },
      resize: (cols, rows) => sizes.push(`${cols}x${rows}`),
      confirm: (_, offset) => confirmed.push(offset),
    },
    {
      heldLines: () => 100,
      write(bytes, done) {
        const text = new TextDecoder().decode(bytes)
        screen = text.startsWith('\u001bc') ? text.slice(2) : screen + text
        if (autoDraw) done()
        else undrawn.push(done)
      },
      onError: error => errors.push(String(error)),
      onInputRejected: reason => errors.push(reason),
      onInputLost: typed => (unheard = typed),
      readLine: () => screen.split('$ ')[1] ?? '',
    },
  )
})
const send = (offset: number, text: string, epoch = stream.epoch) =>
  client.handleData({
    paneId: 'p',
    sessionId: 's',
    epoch,
    offset,
    data: Buffer.from(text),
    blocks: null,
  })
const settle = () => vi.advanceTimersByTimeAsync(0)
async function open(): Promise<void> {
  client.attach({ cols: 80, rows: 24 })
  await settle()
}

test('every byte is shown once, even if output arrives twice, late or not at all', async () => {
  client.attach({ cols: 80, rows: 24 })
  send(3, 'd;early;')
  await settle()
  expect(screen).toBe('seed;early;')
  send(5, 'early;more;')
  send(0, 'seed;')
  send(11, 'old epoch', 0)
  expect(screen).toBe('seed;early;more;')

  stream.text = 'seed;early;more;lost;after;'
  send(21, 'after;')
  await settle()
  expect([screen, attached]).toEqual([stream.text, 2])

  stream = { epoch: 2, text: 'new;' }
  send(0, 'new;')
  await settle()
  expect([screen, client.phase]).toEqual(['new;', 'live'])
})

test('a held view shows new output only after it is released', async () => {
  await open()
  client.setHeld(true)
  send(5, 'one;')
  stream.text = 'seed;one;two;'
  client.resync()
  await settle()
  send(13, 'three;')
  expect(screen).toBe('seed;one;two;')
  client.setHeld(false)
  expect([screen, attached]).toEqual(['seed;one;two;three;', 2])
})

test('a renderer that falls far behind gets only the end of the output', async () => {
  await open()
  autoDraw = false
  const part = 'x'.repeat(512 * 1024)
  let offset = 5
  stream = { epoch: 1, text: 'the end', end: 5 + 40 * part.length }
  for (let i = 0; i < 40; i++, offset += part.length) send(offset, part)
  await settle()
  expect(attached).toBe(2)
  undrawn.at(-1)!()
  expect([screen, client.phase]).toEqual(['the end', 'live'])
})

test('input arrives in order, even if the backend refuses it once', async () => {
  replies = [{ accepted: false, reason: 'notAttached' }]
  client.input('l')
  await settle()
  await open()
  client.input('s')
  await settle()
  client.input('\r')
  await settle()
  expect([written.join(''), attached]).toEqual(['ls\r', 2])

  replies = [{ accepted: false, reason: 'notRunning' }]
  client.input('x')
  await settle()
  expect(errors).toEqual(['notRunning'])
})

test('Escape before the terminal is shown does not turn the next letter into Alt with that letter', async () => {
  client.attach({ cols: 80, rows: 24 })
  for (const key of '\x1becho') client.input(key)
  await settle()
  expect(written.join('')).toBe('echo')
})

test('a stalled renderer is replaced, and a failed attach tried again', async () => {
  autoDraw = false
  await open()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([errors.length, attached]).toEqual([1, 2])
  undrawn[0]!()
  expect(client.phase).toBe('seeding')
  undrawn[1]!()
  expect(client.phase).toBe('live')

  client.resize({ cols: 90, rows: 24 })
  client.resize({ cols: 100.5, rows: 30 })
  await vi.advanceTimersByTimeAsync(100)
  expect(sizes).toEqual(['100x30'])
})

test('a view sends its size when it becomes visible again, because another view may have changed it', async () => {
  await open()
  client.setHidden(true)
  client.setHidden(false)
  client.resize({ cols: 80, rows: 24 })
  await vi.advanceTimersByTimeAsync(75)
  expect(sizes).toEqual(['80x24'])
})

test('a hidden view stops drawing a flood, and shows the end of it when it becomes visible', async () => {
  await open()
  client.setHidden(true)
  send(5, 'little;')
  expect(screen).toBe('seed;little;')
  const flood = 'x'.repeat(600_000)
  send(12, flood)
  send(600_012, 'more')
  expect([screen, attached]).toEqual(['seed;little;', 1])
  stream.text = 'end of it;'
  stream.end = 600_016
  client.setHidden(false)
  await settle()
  send(600_016, 'live')
  expect(screen).toBe('end of it;live')
})

test('after lost input, the rest of the line is dropped, and late keys do not run without a second Enter', async () => {
  await open()
  replies.push(Promise.reject(new Error('gone')) as never)
  client.input('rm -r old')
  await settle()
  client.input('/')
  await settle()
  client.input('\r')
  await vi.advanceTimersByTimeAsync(700)
  for (const key of ['l', 's', '\r', '\r']) {
    client.input(key)
    await settle()
  }
  expect([written, errors]).toEqual([['l', 's', '\r'], ['Error: gone']])
})

test('onInputLost gets the whole line that a program was reading, and nothing before it', async () => {
  await open()
  for (const key of ['yes', '\r', 'hun']) {
    client.input(key)
    await settle()
  }
  const hangs = new Promise((_, fail) => setTimeout(fail, 7000, new Error('gone')))
  replies.push(hangs as never)
  client.input('t')
  await vi.advanceTimersByTimeAsync(7000)
  for (const key of ['ex', '\x7f', 'r2', '\x1b[A', '\r']) {
    client.input(key)
    await settle()
  }
  expect(unheard).toBe('hunter2\n')
})

test('a new shell gets the unfinished line of the former one, and runs it after a second Enter', async () => {
  stream.text = '$ git log'
  await open()
  client.resync()
  await settle()
  expect(written).toEqual([])
  stream = { epoch: 2, text: '$ ', sessionId: 'next' }
  client.resync()
  client.input(' -1')
  await settle()
  client.input('\r')
  await settle()
  expect([written, screen]).toEqual([['git log -1'], '$ '])
  client.input('\r')
  await settle()
  expect(written.at(-1)).toBe('\r')
})

test.each([
  ['continues the line', 'rm old', ['/', 'x'], 'rm old/x'],
  ['begins a line', '', ['l', 's'], 'ls'],
  ['corrects the line', 'rm old', ['\x7f', '\x7f', 'n'], 'rm on'],
  ['appends further commands', 'cd old', ['\r', '\r', 'ls', '\r'], 'cd old; ls; '],
  ['deletes a word', 'rm old', ['\x17', 'n'], 'rm n'],
  ['deletes a word with Alt+Backspace', 'rm old', ['er', '\x1b\x7f', 'n'], 'rm n'],
  ['appends a command after "&"', 'serve &', ['\r', 'ls'], 'serve & ls'],
  ['appends a command after an escaped semicolon', 'x \\;', ['\r', 'ls'], 'x \\;; ls'],
  ["leaves out the terminal's answers", '', ['\x1b[?1;2c\x1b]11;rgb:0/0/0\x1b\\', 'ls'], 'ls'],
  ['discards the line with Ctrl+C', 'rm old', ['\x03', 'ls'], 'ls'],
])('input at a prompt while the backend is away %s', async (_, line, away, expected) => {
  stream.text = `$ ${line}`
  await open()
  replies.push(Promise.reject(new Error('gone')) as never)
  for (const key of away) {
    client.input(key)
    await settle()
  }
  stream = { epoch: 2, text: '$ ', sessionId: 'next' }
  client.resync()
  await settle()
  client.input(' -v')
  await settle()
  client.input('\r')
  await settle()
  // The first Enter is dropped, so that the line can be checked before it runs.
  expect(written).toEqual([expected, ' -v'])
})

test('an attach fails after ten seconds, but not while the shell waits for the person to trust its folder', async () => {
  let isStarting = true
  const failures: unknown[] = []
  const waiting = new TerminalAttachClient(
    { attach: () => new Promise(() => {}), write: async () => undefined, resize() {}, confirm() {} },
    { heldLines: () => 0, write() {}, isStarting: () => isStarting, onError: error => failures.push(error) },
  )
  waiting.attach({ cols: 80, rows: 24 })
  await vi.advanceTimersByTimeAsync(60_000)
  expect([waiting.phase, failures]).toEqual(['attaching', []])
  isStarting = false
  await vi.advanceTimersByTimeAsync(10_000)
  expect(failures).toEqual([new Error('Terminal attach timed out after 10000ms')])
  waiting.dispose()
})
