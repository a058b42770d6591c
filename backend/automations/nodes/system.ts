/*
 * Runs the steps that act on the system around a run: notifications, opening addresses and files,
 * shell commands and palette commands. Git operations come from their own module. Paths and
 * commands start in the folder that `folderOf` finds for the step. Shell commands either run
 * hidden and return their output, or run in a pane, where the step waits for the session to end.
 */
import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { systemNodes as known } from '@shared/automations/nodes/system.ts'
import { expandHome } from '@system/places.ts'
import { notifyOfRun } from '../notifications.ts'
import {
  describeExit,
  fieldText,
  filledAddress,
  filledCommand,
  filledProse,
  filledText,
  findThread,
  folderOf,
  type StepsOf,
} from '../run-context.ts'
import { gitOperation } from './git-operation.ts'
import { requireSuccess, runCommand, withTerminalLine } from './run-command.ts'
import { waitForSession } from './terminal-sessions.ts'

type Steps = StepsOf<typeof known>

const notify: Steps['sendNotificationAction'] = async context => {
  const { automation, backend, executionId, node, work } = context
  const title = filledProse(context, 'title').trim()
  if (!title) throw new Error('The notification has no title.')
  const urgency = node.data.urgency === 'low' || node.data.urgency === 'high' ? node.data.urgency : 'normal'
  const news = { title, body: filledProse(context, 'body'), urgency } as const
  // An empty field means that no thread was chosen, so `findThread` isn't called for it.
  const hasThread = fieldText(context, 'threadVariable') !== ''
  // If the thread doesn't take the notification, it falls through to the one for the run, so the
  // news isn't lost.
  if (hasThread && (await work.notify(findThread(context, 'threadVariable'), news))) return
  notifyOfRun(backend, automation, { ...news, executionId })
}
const open: Steps['openAction'] = async context => {
  const { invoke, node } = context
  if (node.data.targetKind !== 'file') {
    const url = filledAddress(context)
    if (!URL.canParse(url)) throw new Error('This is no address that could be opened.')
    await invoke('open_url', { url })
    return
  }
  const name = filledText(context, 'path').trim()
  if (!name) throw new Error('There is no path.')
  const path = name.startsWith('file://') ? fileURLToPath(name) : expandHome(name)
  // `resolve` keeps an absolute path as it is and puts a relative one into the step's folder.
  await invoke('open_path', { path: resolve(await folderOf(context), path) })
}
const runPaletteCommand: Steps['runCommandPaletteCommandAction'] = async context => {
  const { commandId } = context.node.data
  if (typeof commandId !== 'string') throw new Error('No command is chosen.')
  await context.askPage('runCommandPalette', { commandId, focus: context.focus })
}

const runShellCommand: Steps['runShellCommandAction'] = async context => {
  const filled = filledCommand(context)
  if (!filled.command.trim()) throw new Error('There is no command to run.')
  if (context.node.data.openPane !== true) {
    const output = await runCommand(context, filled)
    // Noted before the check, because a failing command throws and would otherwise leave no output
    // behind.
    context.note({ output })
    requireSuccess(output)
    return { output }
  }
  const { label } = context.node.data
  const request = { name: label, cwd: await folderOf(context), focus: context.focus }
  const opened: { key?: string } = {}
  // The wait has to happen inside the callback: a long command, or any command on Windows, is read
  // from a temporary folder that is removed when the callback's promise settles.
  const exitCode = await withTerminalLine(filled, command =>
    waitForSession(context, async () => {
      // The line from `withTerminalLine` is sent instead of the filled command, since it already
      // carries the values.
      const pane = (await context.askPage('openShellPane', { ...request, command })) as {
        key: string
        sessionId: string
      }
      // Remembered outside the callback, because the wait returns just the exit code and the
      // output needs the key as well.
      opened.key = pane.key
      return pane
    }),
  )
  const output = { ...opened, exitCode }
  // A null exit code also counts as a failure.
  if (exitCode !== 0) throw new Error(describeExit('The command', exitCode))
  return { output }
}
export const systemNodes: Steps = {
  sendNotificationAction: notify,
  openAction: open,
  runShellCommandAction: runShellCommand,
  gitOperationAction: gitOperation,
  runCommandPaletteCommandAction: runPaletteCommand,
}
