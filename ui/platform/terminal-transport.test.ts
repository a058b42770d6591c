/*
 * Runs the terminal API against a fake backend. The fake keeps each command in `sent` and one
 * listener per event name in `listeners`, so a test can deliver events by calling them. Both start
 * empty before each test, together with a new API.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { TerminalApi } from './terminal-api.ts'
import { createTerminalApi } from './terminal-transport.ts'

type Invoke = Parameters<typeof createTerminalApi>[0]
type Events = Parameters<typeof createTerminalApi>[1]

let listeners: Record<string, (payload: unknown) => void>
let sent: [string, unknown][]
let terminal: TerminalApi
beforeEach(() => {
  ;[listeners, sent] = [{}, []]
  const invoke = async (command: string, payload: unknown) => {
    sent.push([command, payload])
    // Attaching is the only command that answers with a session, `s1`.
    return command === 'terminal_attach' ? { sessionId: 's1' } : null
  }
  terminal = createTerminalApi(
    invoke as unknown as Invoke,
    {
      subscribe: async (event: string, listener: (payload: never) => void) => {
        listeners[event] = listener as (payload: unknown) => void
        return () => delete listeners[event]
      },
      updateInterest: async () => {},
    } as unknown as Events,
  )
})
const size = { cols: 80, rows: 24 }

test('a view gets only the output of its own pane, and once attached only that of its session', async () => {
  const onData = vi.fn()
  const connection = terminal.open({ paneId: 'p1', viewId: 'v' }, { onData })
  const chunks = [
    { paneId: 'p1', sessionId: 's1' },
    { paneId: 'p1', sessionId: 'old' },
    { paneId: 'p2', sessionId: 's2' },
  ]
  const receive = () => {
    onData.mockClear()
    for (const chunk of chunks) listeners['terminal:data']!(chunk)
    return onData.mock.calls.map(([chunk]) => chunk)
  }
  // Before the attach no session is known, so both chunks of `p1` pass. The answer `s1` then shuts
  // out `old`.
  expect(receive()).toEqual(chunks.slice(0, 2))
  await connection.attach(size, 100, false)
  expect(receive()).toEqual(chunks.slice(0, 1))
})

test('a closed view never attaches', async () => {
  const connection = terminal.open({ paneId: 'p1', viewId: 'v' }, {})
  connection.close()
  connection.close()
  connection.resize(10, 10)
  const attaching = connection.attach(size, 100, false)
  await expect(attaching).rejects.toThrow('Terminal connection was closed before attach')
  // Both subscriptions resolve after the close and are removed at once. The second close, the
  // resize and the attach send nothing, so one detach remains.
  expect([sent, listeners]).toEqual([[['detach_terminal_view', { paneId: 'p1', viewId: 'v' }]], {}])
})
