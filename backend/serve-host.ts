import { encodeEvent, type HostFrame, LineSplitter } from '@shared/backend-frames.ts'
import type { CommandName } from '@shared/contract/index.ts'
import { toFailedReply } from '@shared/errors.ts'
import { APP_VERSION } from '@shared/version.ts'
import { type Client, OWN_WINDOW } from './clients.ts'
import { type Ask, type Backend, type Handler, type Handlers, openBackend, type Service } from './service.ts'
import { changeForOthers } from './workspace/change-for-others.ts'
import { explainFailure, isDamage } from './storage/explain-failure.ts'
import { adoptRealPlaces } from './real-places.ts'

/**
 * How long the backend may take to end. The person's programs save meanwhile, which may take several seconds. After ten, the host
 * kills the backend.
 */
const END_MS = 9000

/**
 * Tells if an error comes from a mistake in the code, which is found by the stack trace. All others are expected, such as a
 * missing git identity, and their message says enough.
 */
const isMistake = (error: unknown) =>
  [TypeError, RangeError, ReferenceError].some(kind => error instanceof kind)

/** Answers the host's commands until the host closes standard input. Each command is a line of JSON. */
export function serveHost(createAreas: (backend: Backend, ask: Ask) => Service[]): void {
  // Nothing else may be written to standard output, because the host reads it.
  console.log = console.info = console.debug = console.error
  const write = (frame: object) => process.stdout.write(`${JSON.stringify(frame)}\n`)
  const backend = openBackend((event, payload) => {
    for (const part of encodeEvent(event, payload)) process.stdout.write(part)
  })

  let services: Service[] | undefined
  let handlers: Handlers = {}
  /**
   * Returns the function for a command. The services are created with the first command, so that the host learns at once that the
   * backend is there.
   */
  function findHandler(name: string): Handler<CommandName> | undefined {
    if (!services) {
      const all = (services = createAreas(backend, answer))
      handlers = Object.assign({}, ...all.map(service => service.handlers)) as Handlers
      handlers.list_activity = () => all.flatMap(service => service.listActivity?.() ?? [])
    }
    return Object.hasOwn(handlers, name) ? (handlers[name as CommandName] as Handler<CommandName>) : undefined
  }

  function repairIfDamaged(error: unknown): void {
    if (isDamage(error)) backend.repair().catch(failure => console.error('[backend] repair failed:', failure))
  }

  async function run(handler: Handler<CommandName>, payload: unknown, from?: Client): Promise<unknown> {
    let result: unknown
    try {
      result = handler(payload as never, from)
    } catch (error) {
      if (!isDamage(error)) throw error
      // The database is damaged. If the function has thrown at once, it hasn't changed anything yet, so it can run again after
      // the repair.
      await backend.repair()
      result = handler(payload as never, from)
    }
    return await result
  }

  /** Runs before the services are created, because they read stored paths. */
  let adopting: Promise<void> | undefined
  async function adopt(): Promise<void> {
    try {
      await adoptRealPlaces(backend.database, backend.folder)
    } catch (error) {
      if (isDamage(error)) await backend.repair()
      // On a full disk, this is tried again at the next start.
      else console.error('[backend] stored paths stay as they were:', error)
    }
  }
  const answer: Ask = async (name, payload, from) => {
    if (name === 'health_check') return { result: { ok: true, appVersion: APP_VERSION } }
    try {
      await backend.repairing
      await (adopting ??= adopt())
      const handler = findHandler(name)
      if (!handler) return { error: `Unknown command: ${name}` }
      const result = (await run(handler, payload, from)) ?? null
      const others = backend.pagesBeside(from ?? OWN_WINDOW)
      const change = others.length ? changeForOthers(name, result) : null
      if (change) backend.emit('app-data:changed', change, others)
      return { result }
    } catch (error) {
      const message = explainFailure(error)
      console.error(`[backend] ${name}:`, isMistake(error) ? error : message)
      repairIfDamaged(error)
      return toFailedReply(error, message)
    }
  }

  function perform(frame: HostFrame): void {
    if (frame.kind === 'focus') backend.setFocused(frame.focused)
    else if (frame.kind === 'invoke')
      void answer(frame.name, frame.payload).then(reply => write({ id: frame.id, ...reply }))
  }
  /**
   * Commands that wait. They run one at a time, because a page may send many at once. In between, the host is told that the
   * backend still responds.
   */
  const waiting: HostFrame[] = []
  let isWorking = false
  function performNext(): void {
    const frame = waiting.shift()
    isWorking = frame !== undefined
    if (!frame) return
    setImmediate(performNext)
    perform(frame)
  }
  function take(line: string): void {
    if (!line.trim()) return
    let frame: HostFrame
    try {
      frame = JSON.parse(line) as HostFrame
    } catch {
      return console.error('[backend] a line from the host is no JSON')
    }
    if (frame.kind === 'invoke' && frame.name === 'health_check') return perform(frame)
    waiting.push(frame)
    if (!isWorking) setImmediate(performNext)
    isWorking = true
  }

  let ending = false
  async function end(): Promise<void> {
    if (ending) return
    ending = true
    setTimeout(() => process.exit(1), END_MS)
    await Promise.allSettled((services ?? []).map(async service => service.close?.()))
    try {
      backend.close()
    } finally {
      // Waits until everything was written to standard output.
      process.stdout.write('', () => process.exit(0))
    }
  }

  const lines = new LineSplitter(take)
  process.stdin.on('data', chunk => lines.push(chunk))
  process.stdin.on('end', () => {
    waiting.splice(0).forEach(perform)
    setImmediate(() => void end())
  })
  process.stdout.on('error', () => void end())
  // Ctrl+C in the terminal that started Orvo, and a logout, reach the host, too. It still sends what the page saves last, and then
  // closes standard input, as also its own end does. Only that ends the backend.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'])
    process.on(signal, () => services?.forEach(service => service.noteLogout?.()))
  // An error in one service must not end the terminals and agents of all others.
  process.on('uncaughtException', error => {
    console.error('[backend]', error)
    repairIfDamaged(error)
  })
}
