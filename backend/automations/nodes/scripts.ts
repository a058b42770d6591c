import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { createCustomScriptBinding, createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { plainOutput } from '../../terminals/plain-output.ts'
import {
  describeExit,
  keep,
  type NodeContext,
  type NodeResult,
  numberField,
  type RunNode,
} from '../run-context.ts'

const MAX_LOG = 100_000

async function readLog({ invoke }: NodeContext, key: string): Promise<string> {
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

async function runInTerminal(
  context: NodeContext,
  binding: PaneBinding,
  command: 'restart_terminal_panes' | 'start_terminal_panes',
): Promise<NodeResult> {
  const { invoke, node } = context
  const paneId = `automation-step:${context.step.stepId}`
  const { key } = await invoke('ensure_terminal_pane', { request: { paneId, binding } })
  try {
    const exitCode = await waitForSession(context, key, async () => {
      const [state] = await invoke(command, { paneIds: [paneId] })
      if (state?.health.state === 'error')
        throw new Error(state.health.lastError ?? 'It could not be started.')
      return state?.sessionId ?? null
    })
    const output = { exitCode, terminalLog: await readLog(context, key), scriptId: node.data.scriptId }
    context.step.output = { value: output, truncated: false }
    if (exitCode !== 0) throw new Error(describeExit('The script', exitCode))
    return { output }
  } finally {
    await invoke('drop_terminal_pane', { paneId })
  }
}

function scriptBinding(context: NodeContext): PaneBinding {
  const { scriptId } = context.node.data
  const isKnown = context
    .projects()
    .some(({ scriptGroups }) => scriptGroups.some(({ scripts }) => scripts.some(({ id }) => id === scriptId)))
  if (!scriptId) throw new Error('No script is chosen for this step.')
  if (typeof scriptId !== 'string' || !isKnown) throw new Error('The script of this step no longer exists.')
  return createScriptBinding(scriptId)
}
const runScript: RunNode = context => {
  const { customScript, targetKind } = context.node.data
  if (targetKind !== 'customScript')
    return runInTerminal(context, scriptBinding(context), 'start_terminal_panes')
  const { command, cwd, name } = customScript as Record<'command' | 'cwd' | 'name', string>
  if (!command || !cwd) throw new Error('The custom script has no command or no folder.')
  const fields = { label: name || command, command, cwd }
  const binding = createCustomScriptBinding(fields)
  return runInTerminal(context, binding, 'start_terminal_panes')
}

const stopScript: RunNode = async context => {
  const key = getBindingRuntimeKey(scriptBinding(context), '')
  const paneId = `automation-step:${context.step.stepId}`
  await context.invoke('ensure_terminal_pane', { request: { paneId, binding: scriptBinding(context) } })
  try {
    await context.invoke('stop_terminal_panes', { paneIds: [paneId] })
  } finally {
    await context.invoke('drop_terminal_pane', { paneId })
  }
  return { output: { terminalLog: await readLog(context, key) } }
}
const readScriptOutput: RunNode = async context => {
  const log = await readLog(context, getBindingRuntimeKey(scriptBinding(context), ''))
  return keep(
    context,
    log
      .trimEnd()
      .split('\n')
      .slice(-(numberField(context, 'lineCount') ?? 200))
      .join('\n'),
  )
}

export const scriptNodes = {
  runScriptAction: runScript,
  restartScriptAction: context => runInTerminal(context, scriptBinding(context), 'restart_terminal_panes'),
  stopScriptAction: stopScript,
  readScriptOutputAction: readScriptOutput,
} satisfies Record<string, RunNode>
