import { type HostFrame, LineSplitter } from '@shared/backend-frames.ts'
import type { CommandName } from '@shared/contract/index.ts'
import { APP_VERSION } from '@shared/version.ts'
import { createLaterAnswers } from './app/answers-for-later.ts'
import { createAppService } from './app/app-service.ts'
import { createSettingsService } from './settings/settings-service.ts'
import { type Backend, type Handler, type Handlers, openBackend, type Service } from './service.ts'
import { isDamage, markDamaged } from './storage/database.ts'
import { explainFailure } from './storage/explain-failure.ts'
import { createTerminalsService } from './terminals/terminals-service.ts'
import { createWorkspaceService } from './workspace/workspace-service.ts'

/** Every area of the backend. Of two that answer one command the later one holds. */
const areas: ((backend: Backend) => Service)[] = [
  createLaterAnswers,
  createAppService,
  createSettingsService,
  createWorkspaceService,
  createTerminalsService,
]

// Nothing but frames may reach standard output.
console.log = console.info = console.debug = console.error

const write = (frame: object) => process.stdout.write(`${JSON.stringify(frame)}\n`)
const backend = openBackend((event, payload) => write({ type: 'event', event, payload }))

let services: Service[] | undefined
let handlers: Handlers = {}
/** The areas are made when the first of them is asked, so that the first sign of life comes at once. */
function findHandler(name: string): Handler<CommandName> | undefined {
  if (!services) {
    services = areas.map(create => create(backend))
    handlers = Object.assign({}, ...services.map(service => service.handlers)) as Handlers
  }
  return Object.hasOwn(handlers, name) ? (handlers[name as CommandName] as Handler<CommandName>) : undefined
}

async function answer(name: string, payload: unknown): Promise<object> {
  if (name === 'health_check') return { result: { ok: true, appVersion: APP_VERSION } }
  try {
    const handler = findHandler(name)
    if (!handler) return { error: `Unknown command: ${name}` }
    return { result: (await handler(payload as never)) ?? null }
  } catch (error) {
    console.error(`[backend] ${name} failed:`, error)
    if (isDamage(error)) {
      // The host starts us again, and the start brings over what can still be read.
      markDamaged(backend.folder)
      setImmediate(end)
    }
    return { error: explainFailure(error) }
  }
}

let ending: Promise<void> | undefined
function end(): void {
  ending ??= (async () => {
    await Promise.allSettled((services ?? []).map(async service => service.close?.()))
    backend.close()
    // What was said last must still arrive.
    if (process.stdout.writableLength) await new Promise(drained => process.stdout.once('drain', drained))
    process.exit(0)
  })()
}

const lines = new LineSplitter(line => {
  if (!line.trim()) return
  const frame = JSON.parse(line) as HostFrame
  if (frame.kind === 'focus') backend.setFocused(frame.focused)
  else void answer(frame.name, frame.payload).then(reply => write({ id: frame.id, ...reply }))
})
process.stdin.on('data', chunk => lines.push(chunk))
process.stdin.on('end', end)
process.stdout.on('error', end)
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, end)
