import { resolve } from 'node:path'
import { createCustomScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import { rebasePath } from '@shared/project-envs.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { scriptNodes as known } from '@shared/automations/nodes/scripts.ts'
import { describeExit, type NodeContext, type NodeResult, type StepsOf } from '../run-context.ts'
import { inTurn, readLog, scriptBinding, waitForSession } from './terminal-sessions.ts'

type Steps = StepsOf<typeof known>

/** Opens a pane for a step while it starts or stops a script, because terminals are controlled by their panes. */
async function withPane<T>(
  { invoke, stepId }: NodeContext,
  binding: PaneBinding,
  work: (paneIds: string[], before: TerminalPaneState) => Promise<T>,
): Promise<T> {
  const paneId = `automation-step:${stepId}`
  const before = await invoke('ensure_terminal_pane', { request: { paneId, binding } })
  try {
    return await work([paneId], before)
  } finally {
    await invoke('drop_terminal_pane', { paneId })
  }
}
function requireStarted([state]: readonly TerminalPaneState[]): string {
  if (!state?.sessionId || state.health.state === 'error')
    throw new Error(state?.health.lastError ?? 'It could not be started.')
  return state.sessionId
}
const runInTerminal = (context: NodeContext, binding: PaneBinding): Promise<NodeResult> =>
  inTurn(context, getBindingRuntimeKey(binding, ''), () =>
    withPane(context, binding, async (paneIds, { key, sessionId: formerId }) => {
      let sessionId: string | undefined
      const start = async () => {
        sessionId = requireStarted(await context.invoke('start_terminal_panes', { paneIds }))
        return { key, sessionId }
      }
      let exitCode = await waitForSession(context, start, formerId)
      // The script was running before this step. Files may have changed since then, so tests that passed say nothing about what the
      // next steps would publish.
      if (sessionId === formerId) exitCode = await waitForSession(context, start)
      const terminalLog = await readLog(context, key)
      const output = { exitCode, terminalLog, scriptId: context.node.data.scriptId }
      context.note({ output })
      if (exitCode !== 0) throw new Error(describeExit('The script', exitCode))
      return { output }
    }),
  )

const runScript: Steps['runScriptAction'] = async context => {
  const { customScript, targetKind } = context.node.data
  if (targetKind !== 'customScript') return runInTerminal(context, await scriptBinding(context))
  const { command, cwd, name } = customScript as Record<'command' | 'cwd' | 'name', string>
  if (!command || !cwd) throw new Error('The custom script has no command or no folder.')
  const project = context.projects().find(({ id }) => id === context.automation.projectId)!
  // The automation stores the script's folder as a full path in the project's own folder, but the step may work in a worktree.
  const place = rebasePath(resolve(project.path, cwd), project.path, context.folderOf(project))
  const fields = { label: name || command, command, cwd: place }
  const binding = createCustomScriptBinding(fields)
  return runInTerminal(context, binding)
}

/** Doesn't wait for the script's end, because scripts that need a restart are usually servers. */
const restartScript: Steps['restartScriptAction'] = async context =>
  await withPane(context, await scriptBinding(context), async (paneIds, { key }) => {
    requireStarted(await context.invoke('restart_terminal_panes', { paneIds }))
    context.note({ runtimeTarget: { kind: 'terminalSession', key } })
    return { output: { terminalLog: await readLog(context, key), scriptId: context.node.data.scriptId } }
  })
const stopScript: Steps['stopScriptAction'] = async context =>
  await withPane(context, await scriptBinding(context), async (paneIds, { key }) => {
    await context.invoke('stop_terminal_panes', { paneIds })
    return { output: { terminalLog: await readLog(context, key) } }
  })
export const scriptNodes: Steps = {
  runScriptAction: runScript,
  restartScriptAction: restartScript,
  stopScriptAction: stopScript,
}
