import { connect, type Socket } from 'node:net'
import { BusReader, type BusValue, BusWriter, splitTypes } from './dbus-values.ts'

const METHOD_CALL = 1
const ERROR = 3
const SIGNAL = 4
/** Numbers of the message header's fields. */
const FIELD = { path: 1, interface: 2, member: 3, replyTo: 5, destination: 6, signature: 8 }

export interface BusCall {
  destination: string
  path: string
  interface: string
  member: string
  signature?: string
  body?: BusValue[]
}
export interface BusSignal {
  path: string
  member: string
  body: BusValue[]
}

/** Path of the session bus socket; null if there is none. */
function busAddress(): string | null {
  const address = process.env.DBUS_SESSION_BUS_ADDRESS ?? ''
  const [, kind, name] = /(?:^|;)unix:(path|abstract)=([^,;]+)/.exec(address) ?? []
  if (name) return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(name)
  return process.env.XDG_RUNTIME_DIR ? `${process.env.XDG_RUNTIME_DIR}/bus` : null
}

/** A minimal D-Bus client: calls methods and receives signals. */
export class BusConnection {
  onSignal: (signal: BusSignal) => void = () => {}
  name = ''
  private lastSerial = 0
  private received = Buffer.alloc(0)
  private readonly waiting = new Map<
    number,
    { resolve: (body: BusValue[]) => void; reject: (e: Error) => void }
  >()

  /** Rejects when the connection ends. */
  readonly closed: Promise<never>

  private constructor(private readonly socket: Socket) {
    this.closed = new Promise((_, reject) => {
      socket.on('close', () => reject(new Error('The session bus closed the connection.')))
    })
    this.closed.catch(() => {})
  }

  static async open(): Promise<BusConnection> {
    const address = busAddress()
    if (!address) throw new Error('There is no session bus.')
    const socket = connect(address)
    await new Promise<void>((resolve, reject) => {
      socket.once('error', reject)
      const identity = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex')
      socket.once('connect', () => socket.write(`\0AUTH EXTERNAL ${identity}\r\n`))
      socket.once('data', answer => {
        if (answer.toString().startsWith('OK')) resolve()
        else reject(new Error('The session bus refused us.'))
      })
    })
    socket.write('BEGIN\r\n')
    const bus = new BusConnection(socket)
    socket.on('data', chunk => bus.take(chunk))
    socket.on('error', () => {})
    const [name] = await bus.call({
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member: 'Hello',
    })
    bus.name = name as string
    return bus
  }

  call({ signature = '', body = [], ...call }: BusCall): Promise<BusValue[]> {
    const serial = ++this.lastSerial
    const content = new BusWriter()
    splitTypes(signature).forEach((type, index) => content.write(type, body[index]!))
    const bytes = content.finish()
    const fields: BusValue[] = [
      [FIELD.path, { type: 'o', value: call.path }],
      [FIELD.interface, { type: 's', value: call.interface }],
      [FIELD.member, { type: 's', value: call.member }],
      [FIELD.destination, { type: 's', value: call.destination }],
      ...(signature ? [[FIELD.signature, { type: 'g', value: signature }]] : []),
    ]
    const header = new BusWriter()
    const start = ['l'.charCodeAt(0), METHOD_CALL, 0, 1, bytes.length, serial, fields]
    splitTypes('yyyyuua(yv)').forEach((type, index) => header.write(type, start[index]!))
    header.align(8)
    this.socket.write(Buffer.concat([header.finish(), bytes]))
    const answer = new Promise<BusValue[]>((resolve, reject) => this.waiting.set(serial, { resolve, reject }))
    return Promise.race([answer, this.closed])
  }

  close(): void {
    this.socket.destroy()
  }

  private take(chunk: Buffer): void {
    this.received = Buffer.concat([this.received, chunk])
    while (this.received.length >= 16) {
      const bodyStart = Math.ceil((16 + this.received.readUInt32LE(12)) / 8) * 8
      const end = bodyStart + this.received.readUInt32LE(4)
      if (this.received.length < end) return
      const message = this.received.subarray(0, end)
      this.received = this.received.subarray(end)
      this.takeMessage(message, bodyStart)
    }
  }
  private takeMessage(message: Buffer, bodyStart: number): void {
    const fields = new Map<BusValue, BusValue>()
    for (const field of new BusReader(message, 12).read('a(yv)') as [number, { value: BusValue }][])
      fields.set(field[0], field[1].value)
    const reader = new BusReader(message.subarray(bodyStart))
    const body = splitTypes((fields.get(FIELD.signature) as string | undefined) ?? '').map(type =>
      reader.read(type),
    )
    const kind = message[1]
    if (kind === SIGNAL)
      this.onSignal({
        path: fields.get(FIELD.path) as string,
        member: fields.get(FIELD.member) as string,
        body,
      })
    const serial = fields.get(FIELD.replyTo) as number
    const asked = this.waiting.get(serial)
    this.waiting.delete(serial)
    if (kind === ERROR) asked?.reject(new Error((body[0] as string | undefined) ?? 'The call failed.'))
    else asked?.resolve(body)
  }
}
