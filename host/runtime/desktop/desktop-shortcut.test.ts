/*
 * Runs the shortcut code against a small imitation of the session bus on a Unix socket. The server
 * accepts the text handshake, cuts the byte stream into messages and hands each to `take`, which
 * records the call in `asked` and answers it through `send` and `tell`. Tests then read `asked` or
 * send signals over the same `socket`, which is set once the client connects.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { BusReader, type BusValue, BusWriter, splitTypes } from './dbus-values.ts'
import { bindDesktopShortcut, desktopTrigger } from './desktop-shortcut.ts'

const SESSION = '/session/1'
let folder: string
let server: Server
let socket: Socket
/** Received calls by name. */
let asked: Map<string, BusValue[]>
/**
 * Has to be set before binding, as `take` reads it when `CreateSession` arrives.
 */
let isRefused: boolean

/**
 * Message types are 2 for a reply, 3 for an error and 4 for a signal. The body is encoded first
 * because the header states its length.
 */
function send(type: number, fields: BusValue[], signature: string, body: BusValue[]): void {
  const content = new BusWriter()
  splitTypes(signature).forEach((one, index) => content.write(one, body[index]!))
  const bytes = content.finish()
  const header = new BusWriter()
  const all = [...fields, [8, { type: 'g', value: signature }]]
  // 108 is the letter `l`, for little-endian. Then come type, flags, protocol version, body
  // length, serial number and header fields.
  const start = [108, type, 0, 1, bytes.length, 1, all]
  splitTypes('yyyyuua(yv)').forEach((one, index) => header.write(one, start[index]!))
  // The body was aligned from its own offset 0, which only fits if it begins at a multiple of 8.
  header.align(8)
  socket.write(Buffer.concat([header.finish(), bytes]))
}
function tell(path: string, member: string, signature: string, body: BusValue[]): void {
  const fields = [
    [1, { type: 'o', value: path }],
    [3, { type: 's', value: member }],
  ]
  send(4, fields, signature, body)
}
/** Answers like a desktop with system-wide shortcuts. */
function take(message: Buffer, bodyStart: number): void {
  // The field array starts at byte 12. The whole message is passed rather than a slice, so that
  // alignment still counts from its start.
  const fields = new Map(
    (new BusReader(message, 12).read('a(yv)') as [number, { value: BusValue }][]).map(([id, one]) => [
      id,
      one.value,
    ]),
  )
  const reader = new BusReader(message.subarray(bodyStart))
  const body = splitTypes((fields.get(8) as string | undefined) ?? '').map(type => reader.read(type))
  const member = fields.get(3) as string
  asked.set(member, body)
  // Field 5 names the call being answered, by the serial number in bytes 8 to 11 of that call.
  const answers = [[5, { type: 'u', value: message.readUInt32LE(8) }]]
  if (member === 'Hello') return send(2, answers, 's', [':1.7'])
  // `Register` fails in every test, as on older desktops, and binding must go on regardless.
  if (member === 'Register' || (isRefused && member === 'CreateSession'))
    return send(3, answers, 's', ['Unknown'])
  const options = body.at(-1) as [string, { value: string }][]
  const token = options.find(([name]) => name === 'handle_token')![1].value
  const results = member === 'CreateSession' ? [['session_handle', { type: 's', value: SESSION }]] : []
  // The signal is sent before the reply, so a client that began listening only after the reply
  // would miss it. `1_7` is the name `:1.7` from `Hello` in the form used in paths.
  tell(`/org/freedesktop/portal/desktop/request/1_7/${token}`, 'Response', 'ua{sv}', [0, results])
  send(2, answers, '', [])
}

describe.skipIf(process.platform === 'win32')('a system-wide shortcut', () => {
  beforeEach(async () => {
    folder = mkdtempSync(join(tmpdir(), 'orvo-bus-'))
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${join(folder, 'bus')}`)
    asked = new Map()
    isRefused = false
    server = createServer(client => {
      socket = client
      // Keeps the bytes of an unfinished message until the next chunk, since a socket doesn't
      // preserve message borders.
      let rest = Buffer.alloc(0)
      client.on('data', chunk => {
        if (chunk.toString('latin1').startsWith('\0AUTH')) return void client.write('OK 1234\r\n')
        rest = Buffer.concat([rest, chunk])
        // The first message may share a chunk with the end of the handshake, so just these seven
        // bytes are dropped.
        if (rest.toString('latin1', 0, 7) === 'BEGIN\r\n') rest = rest.subarray(7)
        while (rest.length >= 16) {
          // The fixed part has 16 bytes, ending with the length of the field array. With 110 bytes
          // of fields the header ends at 126 and the body starts at 128.
          const bodyStart = Math.ceil((16 + rest.readUInt32LE(12)) / 8) * 8
          const end = bodyStart + rest.readUInt32LE(4)
          if (rest.length < end) return
          take(rest.subarray(0, end), bodyStart)
          rest = rest.subarray(end)
        }
      })
    })
    await new Promise<void>(done => server.listen(join(folder, 'bus'), done))
  })
  afterEach(() => {
    vi.unstubAllEnvs()
    server.close()
    rmSync(folder, { recursive: true, force: true })
  })

  test('is reported by the desktop until it is released', async () => {
    const pressed = vi.fn()
    const release = await bindDesktopShortcut('shot', 'Take a screenshot', 'Mod+Shift+PrintScreen', pressed)
    const [session, [[id, about]]] = asked.get('BindShortcuts') as [string, [[string, BusValue]]]
    expect([session, id]).toEqual([SESSION, 'shot'])
    expect(about).toContainEqual(['preferred_trigger', { type: 's', value: 'CTRL+SHIFT+Print' }])
    const press = (from: string) => tell('/desktop', 'Activated', 'osta{sv}', [from, 'shot', 0, []])
    // A signal for another session must not count, even though its shortcut has the same id.
    press('/session/of-another')
    press(SESSION)
    await expect.poll(() => pressed.mock.calls.length).toBe(1)
    // Listens before the release, as the event could otherwise pass unnoticed.
    const ended = new Promise(done => socket.once('close', done))
    release()
    await ended
  })

  test('is refused by a desktop without such shortcuts', async () => {
    isRefused = true
    await expect(bindDesktopShortcut('shot', 'Take', 'Alt+S', () => {})).rejects.toThrow('Unknown')
  })
})

// `F9` stays as it is, because it is longer than one character and has no other name in the
// portal.
test.each([
  ['Meta+ArrowUp', 'LOGO+Up'],
  ['Ctrl+Alt+F9', 'CTRL+ALT+F9'],
])('%s is %s to the desktop', (binding, trigger) => expect(desktopTrigger(binding)).toBe(trigger))
