import { resolve } from 'node:path'
import { createCustomScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import { rebasePath } from '@shared/project-envs.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { scriptNodes as known } from '@shared/automations/nodes/scripts.ts'
import { describeExit, type NodeContext, type NodeResult, type StepsOf } from '../run-context.ts'
import { inTurn, readLog, scriptBinding, waitForSession } from './terminal-sessions.ts'

type Steps = StepsOf<typeof known>

type Command = 'restart_terminal_panes' | 'start_terminal_panes'
const runInTerminal = (context: NodeContext, binding: PaneBinding, command: Command): Promise<NodeResult> =>
  inTurn(context, getBindingRuntimeKey(binding, ''), command === 'restart_terminal_panes', () =>
    runNow(context, binding, command),
  )
async function runNow(context: NodeContext, binding: PaneBinding, command: Command): Promise<NodeResult> {
  const { invoke, node } = context
  const paneId = `automation-step:${context.stepId}`
  const { key, sessionId: formerId } = await invoke('ensure_terminal_pane', { request: { paneId, binding } })
  try {
    const start = async () => {
      const [state] = await invoke(command, { paneIds: [paneId] })
      if (state?.health.state === 'error')
        throw new Error(state.health.lastError ?? 'It could not be started.')
      return { key, sessionId: state?.sessionId ?? null }
    }
    const exitCode = await waitForSession(context, start, formerId)
    const output = { exitCode, terminalLog: await readLog(context, key), scriptId: node.data.scriptId }
    context.note({ output })
    if (exitCode !== 0) throw new Error(describeExit('The script', exitCode))
    return { output }
  } finally {
    await invoke('drop_terminal_pane', { paneId })
  }
}

const runScript: Steps['runScriptAction'] = async context => {
  const { customScript, targetKind } = context.node.data
  if (targetKind !== 'customScript')
    return runInTerminal(context, await scriptBinding(context), 'start_terminal_panes')
  const { command, cwd, name } = customScript as Record<'command' | 'cwd' | 'name', string>
  if (!command || !cwd) throw new Error('The custom script has no command or no folder.')
  const project = context.projects().find(({ id }) => id === context.automation.projectId)!
  // The page stores the full path of the script's folder in the project.
  const place = rebasePath(resolve(project.path, cwd), project.path, context.folderOf(project))
  const fields = { label: name || command, command, cwd: place }
  const binding = createCustomScriptBinding(fields)
  return runInTerminal(context, binding, 'start_terminal_panes')
}

const stopScript: Steps['stopScriptAction'] = async context => {
  const binding = await scriptBinding(context)
  const key = getBindingRuntimeKey(binding, '')
  const paneId = `automation-step:${context.stepId}`
  await context.invoke('ensure_terminal_pane', { request: { paneId, binding } })
  try {
    await context.invoke('stop_terminal_panes', { paneIds: [paneId] })
  } finally {
    await context.invoke('drop_terminal_pane', { paneId })
  }
  return { output: { terminalLog: await readLog(context, key) } }
}
export const scriptNodes: Steps = {
  runScriptAction: runScript,
  restartScriptAction: async context =>
    runInTerminal(context, await scriptBinding(context), 'restart_terminal_panes'),
  stopScriptAction: stopScript,
}
