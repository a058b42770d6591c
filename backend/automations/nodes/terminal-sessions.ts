import { createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { plainOutput } from '../../terminals/plain-output.ts'
import type { NodeContext } from '../run-context.ts'

const MAX_LOG = 100_000

export async function readLog({ invoke }: NodeContext, key: string): Promise<string> {
  const { seedBase64 } = await invoke('read_terminal_log', { key })
  return plainOutput(Buffer.from(seedBase64, 'base64').toString()).slice(-MAX_LOG)
}

/** Remembers which programs in terminals have ended, because one may end before anybody waits for it. */
function listenForExits({ backend }: NodeContext) {
  const exits = new Map<string, number | null>()
  let tell = () => {}
  const stop = backend.onEvent('session:exit', ({ sessionId, code }) => {
    exits.set(sessionId, code)
    tell()
  })
  return {
    stop,
    async exitOf(sessionId: string): Promise<number | null> {
      while (!exits.has(sessionId)) await new Promise<void>(resolve => (tell = resolve))
      return exits.get(sessionId)!
    },
  }
}
/** Steps that wait for the same program. If two runs start the same script, it runs only once. */
const waiting = new Map<string, Set<NodeContext>>()
/**
 * Starts a program in a terminal and waits for its end. If it is the same one as `formerId`, it was running before, and this run
 * must not stop it.
 */
export async function waitForSession(
  context: NodeContext,
  key: string,
  start: () => Promise<string | null>,
  formerId: string | null = null,
): Promise<number | null> {
  const exits = listenForExits(context)
  let leave = () => {}
  try {
    const sessionId = await start()
    if (!sessionId) throw new Error('It could not be started.')
    context.step.runtimeTarget ??= { kind: 'terminalSession', key }
    const waiters = waiting.get(sessionId) ?? (sessionId === formerId ? null : new Set())
    if (waiters) waiting.set(sessionId, waiters.add(context))
    leave = () => {
      waiters?.delete(context)
      if (waiters?.size === 0) waiting.delete(sessionId)
    }
    const left = new Promise<null>(resolve =>
      context.onKill(() => {
        leave()
        // If only this step is ended, the program is stopped. If the whole run is cancelled, it is stopped only if no other run
        // waits for it.
        if (!context.signal.aborted || waiters?.size === 0) void context.invoke('stop_session', { sessionId })
        else resolve(null)
      }),
    )
    return await Promise.race([exits.exitOf(sessionId), left])
  } finally {
    leave()
    exits.stop()
  }
}

export function scriptBinding(context: NodeContext<'scriptId'>): PaneBinding {
  const { scriptId } = context.node.data
  const isKnown = context
    .projects()
    .some(({ scriptGroups }) => scriptGroups.some(({ scripts }) => scripts.some(({ id }) => id === scriptId)))
  if (!scriptId) throw new Error('No script is chosen for this step.')
  if (typeof scriptId !== 'string' || !isKnown) throw new Error('The script of this step no longer exists.')
  return createScriptBinding(scriptId)
}
