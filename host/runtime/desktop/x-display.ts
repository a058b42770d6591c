import { readFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'

/** A display that doesn't answer must not delay the start. */
const ANSWER_MS = 300
const CREATE_WINDOW = 1
const MAP_WINDOW = 8
const SEND_EVENT = 25
const CLIENT_MESSAGE = 33
/** Event mask for messages to the window manager. */
const TO_MANAGER = 0x180000

/** Authentication cookie of the X session. */
function readCookie(display: string): Buffer {
  const file = process.env.XAUTHORITY || join(homedir(), '.Xauthority')
  let data: Buffer
  try {
    data = readFileSync(file)
  } catch {
    return Buffer.alloc(0)
  }
  for (let at = 0; at < data.length;) {
    const family = data.readUInt16BE(at)
    at += 2
    const [address, number, name, cookie] = Array.from({ length: 4 }, () => {
      const length = data.readUInt16BE(at)
      at += 2 + length
      return data.subarray(at - length, at)
    }) as [Buffer, Buffer, Buffer, Buffer]
    const isHere = family === 0xffff || String(address) === hostname()
    const isDisplay = number.length === 0 || String(number) === display
    if (isHere && isDisplay && String(name) === 'MIT-MAGIC-COOKIE-1') return cookie
  }
  return Buffer.alloc(0)
}

/** A minimal X11 client, for one request at a time. */
export class XDisplay {
  root = 0
  private keys = { first: 0, count: 0 }
  /** First resource id that this client may use. */
  private firstId = 0
  private waiting: { length: number; take: (data: Buffer) => void } | null = null
  /** Received data that wasn't read yet. An image arrives in thousands of chunks, which are joined only once. */
  private pieces: Buffer[] = []
  private arrived = 0

  constructor(private readonly socket: Socket) {
    socket.on('data', chunk => {
      this.pieces.push(chunk)
      this.arrived += chunk.length
      this.serve()
    })
  }
  private serve(): void {
    if (!this.waiting || this.arrived < this.waiting.length) return
    const { length, take } = this.waiting
    this.waiting = null
    const data = this.pieces.length === 1 ? this.pieces[0]! : Buffer.concat(this.pieces)
    this.pieces = [data.subarray(length)]
    this.arrived -= length
    take(data.subarray(0, length))
  }
  private read(length: number): Promise<Buffer> {
    return new Promise(take => {
      this.waiting = { length, take }
      this.serve()
    })
  }

  private async open(cookie: Buffer): Promise<void> {
    const name = cookie.length ? 'MIT-MAGIC-COOKIE-1' : ''
    const hello = Buffer.alloc(12 + ((name.length + 3) & ~3) + cookie.length)
    hello.write('l')
    hello.writeUInt16LE(11, 2)
    hello.writeUInt16LE(name.length, 6)
    hello.writeUInt16LE(cookie.length, 8)
    hello.write(name, 12)
    cookie.copy(hello, hello.length - cookie.length)
    this.socket.write(hello)
    const head = await this.read(8)
    const setup = await this.read(head.readUInt16LE(6) * 4)
    if (head[0] !== 1) throw new Error('The display refuses.')
    this.firstId = setup.readUInt32LE(4)
    this.keys = { first: setup[26]!, count: setup[27]! - setup[26]! + 1 }
    // The first screen follows the vendor name and the pixmap formats.
    this.root = setup.readUInt32LE(32 + ((setup.readUInt16LE(16) + 3) & ~3) + setup[21]! * 8)
  }
  private send(code: number, detail: number, words: (number | Buffer)[]): void {
    const body = Buffer.concat(
      words.map(word => {
        if (typeof word !== 'number') return Buffer.concat([word, Buffer.alloc(-word.length & 3)])
        const bytes = Buffer.alloc(4)
        bytes.writeUInt32LE(word)
        return bytes
      }),
    )
    const head = Buffer.from([code, detail, 0, 0])
    head.writeUInt16LE(1 + body.length / 4, 2)
    this.socket.write(Buffer.concat([head, body]))
  }
  private async ask(code: number, detail: number, words: (number | Buffer)[]): Promise<Buffer> {
    this.send(code, detail, words)
    const answer = await this.read(32)
    if (answer[0] !== 1) throw new Error('The display refuses a request.')
    return Buffer.concat([answer, await this.read(answer.readUInt32LE(4) * 4)])
  }
  /** A window's image as rows of blue, green, red and an unused byte; null for other pixel formats. */
  async picture(window: number): Promise<{ width: number; height: number; pixels: Buffer } | null> {
    const place = await this.ask(14, 0, [window])
    const [width, height] = [place.readUInt16LE(16), place.readUInt16LE(18)]
    const answer = await this.ask(73, 2, [window, 0, width + height * 0x10000, 0xffffffff])
    const pixels = answer.subarray(32)
    const isTrueColour = [24, 32].includes(answer[1]!) && pixels.length === width * height * 4
    return isTrueColour ? { width, height, pixels } : null
  }
  /** Covers a window with a plain colour until this connection is closed. */
  async cover(window: number, colour: number): Promise<void> {
    const cover = this.firstId + 1
    const create = Buffer.alloc(36)
    create[0] = CREATE_WINDOW
    create.writeUInt16LE(9, 2)
    for (const [index, value] of [cover, window].entries()) create.writeUInt32LE(value, 4 + index * 4)
    create.writeUInt16LE(0x7fff, 16)
    create.writeUInt16LE(0x7fff, 18)
    // Sets only the background pixel; its highest byte is the opacity for compositors.
    create.writeUInt32LE(2, 28)
    create.writeUInt32LE(0xff000000 + colour, 32)
    const map = Buffer.alloc(8)
    map[0] = MAP_WINDOW
    map.writeUInt16LE(2, 2)
    map.writeUInt32LE(cover, 4)
    this.socket.write(Buffer.concat([create, map]))
    await this.atom('WINDOW')
  }
  /** The keysyms of each keycode, without and with modifiers. */
  async keyboard(): Promise<Map<number, number[]>> {
    const { first, count } = this.keys
    const answer = await this.ask(101, 0, [first + count * 0x100])
    const width = answer[1]!
    const signs = (key: number) =>
      Array.from({ length: width }, (_, index) => answer.readUInt32LE(32 + (key * width + index) * 4))
    return new Map(Array.from({ length: count }, (_, key) => [first + key, signs(key)]))
  }
  /** Reserves a key for this program. Rejects if another program has it. */
  async grabKey(key: number, modifiers: readonly number[]): Promise<void> {
    for (const held of modifiers) this.send(33, 0, [this.root, held + key * 0x10000 + 0x1000000, 1])
    await this.atom('WINDOW')
  }
  nextEvent(): Promise<Buffer> {
    return this.read(32)
  }
  close(): void {
    this.socket.destroy()
  }
  async atom(name: string): Promise<number> {
    return (await this.ask(16, 0, [name.length, Buffer.from(name)])).readUInt32LE(8)
  }
  async ownerOf(selection: number): Promise<number> {
    return (await this.ask(23, 0, [selection])).readUInt32LE(8)
  }
  async property(window: number, name: number): Promise<Buffer> {
    const answer = await this.ask(20, 0, [window, name, 0, 0, 1 << 16])
    // The length is given in items, whose size in bits is in the second byte.
    return answer.subarray(32, 32 + (answer.readUInt32LE(16) * answer[1]!) / 8)
  }
  async numbers(window: number, name: string): Promise<number[]> {
    const data = await this.property(window, await this.atom(name))
    return Array.from({ length: Math.floor(data.length / 4) }, (_, index) => data.readUInt32LE(index * 4))
  }
  /** Sends the window manager a message about a window. */
  async tellManager(window: number, name: string, values: number[]): Promise<void> {
    const type = await this.atom(name)
    const message = Buffer.alloc(44)
    message[0] = SEND_EVENT
    message.writeUInt16LE(11, 2)
    message.writeUInt32LE(this.root, 4)
    message.writeUInt32LE(TO_MANAGER, 8)
    message[12] = CLIENT_MESSAGE
    message[13] = 32
    for (const [index, value] of [window, type, ...values].entries())
      message.writeUInt32LE(value, 16 + index * 4)
    this.socket.write(message)
    // The answer to a further request shows that the message was processed.
    await this.atom(name)
  }

  /** Connects to the display; null if there is none or it doesn't answer in time. */
  static async use<T>(
    act: (display: XDisplay, screen: string) => Promise<T>,
    patienceMs: number | null = ANSWER_MS,
  ): Promise<T | null> {
    const [, number, screen = '0'] = /^(?:unix)?:(\d+)(?:\.(\d+))?$/.exec(process.env.DISPLAY ?? '') ?? []
    if (process.platform !== 'linux' || number === undefined) return null
    const socket = connect(`/tmp/.X11-unix/X${number}`)
    const ended = new Promise<null>(resolve => {
      for (const event of ['error', 'close'] as const) socket.on(event, () => resolve(null))
      if (patienceMs !== null) setTimeout(resolve, patienceMs, null).unref()
    })
    const display = new XDisplay(socket)
    const acted = display.open(readCookie(number)).then(() => act(display, screen))
    try {
      return await Promise.race([acted, ended])
    } catch {
      return null
    } finally {
      socket.destroy()
    }
  }
}
