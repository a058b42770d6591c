import { createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { plainOutput } from '../../terminals/plain-output.ts'
import type { NodeContext } from '../run-context.ts'

const MAX_LOG = 100_000

export async function readLog({ invoke }: NodeContext, key: string): Promise<string> {
  const { seedBase64 } = await invoke('read_terminal_log', { key })
  return plainOutput(Buffer.from(seedBase64, 'base64').toString()).slice(-MAX_LOG)
}

/** Settles when a session has ended; it may have done so before anybody asks. */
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
export async function waitForSession(context: NodeContext, key: string, start: () => Promise<string | null>) {
  const exits = listenForExits(context)
  try {
    const sessionId = await start()
    if (!sessionId) throw new Error('It could not be started.')
    context.step.runtimeTarget ??= { kind: 'terminalSession', key }
    context.onKill(() => void context.invoke('stop_session', { sessionId }))
    return await exits.exitOf(sessionId)
  } finally {
    exits.stop()
  }
}

/** The script that a node names. */
export function scriptBinding(context: NodeContext): PaneBinding {
  const { scriptId } = context.node.data
  const isKnown = context
    .projects()
    .some(({ scriptGroups }) => scriptGroups.some(({ scripts }) => scripts.some(({ id }) => id === scriptId)))
  if (!scriptId) throw new Error('No script is chosen for this step.')
  if (typeof scriptId !== 'string' || !isKnown) throw new Error('The script of this step no longer exists.')
  return createScriptBinding(scriptId)
}
