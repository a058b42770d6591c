import type { MonitorSource } from '@shared/ai/monitors.ts'
import type { Monitors } from '../monitors.ts'
import type { AgentTool } from './tool-server.ts'

const MINUTE_MS = 60_000
const SOURCES = `One of: {"type":"time","delayMs":…} or "atMs" or "cron"; {"type":"threadTurn","threadId":…,"kind":"finished"|"failed"}; \
{"type":"threadStatus","threadId":…,"to":status|null}; {"type":"threadPending","threadId":…,"kind":"any"|"permission"|"question"|"plan"}.`

const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)
function readSource(value: unknown): MonitorSource {
  const { type, threadId, kind, to, ...time } = (value ?? {}) as Record<string, unknown>
  if (type === 'time') {
    const cron = typeof time.cron === 'string' && time.cron.trim() ? { cron: time.cron.trim() } : {}
    const [atMs, delayMs] = [finite(time.atMs), finite(time.delayMs)]
    return {
      type,
      ...cron,
      ...(atMs !== undefined && { atMs }),
      ...(delayMs !== undefined && { delayMs: Math.max(1000, delayMs) }),
    }
  }
  if (typeof threadId === 'string' && threadId) {
    if (type === 'threadTurn') return { type, threadId, kind: kind === 'failed' ? kind : 'finished' }
    if (type === 'threadStatus') return { type, threadId, to: typeof to === 'string' && to ? to : null }
    if (type === 'threadPending') return { type, threadId, kind: typeof kind === 'string' ? kind : 'any' }
  }
  throw new Error(`Orvo can't watch this. ${SOURCES}`)
}

/** Lets an agent ask to be woken later, in place of waiting. */
export function createMonitorTools(monitors: Monitors): AgentTool[] {
  return [
    {
      name: 'create_monitor',
      description:
        'Wakes you with a new message in this thread at a time, or when something happens to another thread. End your turn after it; never wait in a loop.',
      properties: {
        label: { type: 'string', description: 'What you wait for, in a few words.' },
        source: { type: 'object', description: SOURCES },
        condition: { type: 'string', description: 'What you want to check when you are woken.' },
        recurring: { type: 'boolean' },
        maxFires: { type: 'integer', minimum: 1 },
        expiresInMinutes: { type: 'integer', minimum: 1 },
        wakeOnExpiry: { type: 'boolean' },
      },
      required: ['label', 'source'],
      run(callerId, args) {
        const [maxFires, minutes] = [finite(args.maxFires), finite(args.expiresInMinutes)]
        return monitors.create(callerId, {
          label: String(args.label),
          source: readSource(args.source),
          condition: typeof args.condition === 'string' ? args.condition : null,
          repeat: args.recurring
            ? { type: 'recurring', ...(maxFires !== undefined && { maxFires }) }
            : { type: 'once' },
          ...(minutes !== undefined && { expiresInMs: minutes * MINUTE_MS }),
          wakeOnExpiry: args.wakeOnExpiry === true,
        })
      },
    },
    {
      name: 'list_monitors',
      description: 'Lists the monitors of this thread.',
      properties: {},
      run: callerId => ({ monitors: monitors.list().filter(known => known.ownerThreadId === callerId) }),
    },
    {
      name: 'cancel_monitor',
      description: 'Ends a monitor of this thread.',
      properties: { id: { type: 'string' } },
      required: ['id'],
      run(callerId, { id }) {
        monitors.cancel(String(id), callerId)
        return { cancelled: true }
      },
    },
  ]
}
