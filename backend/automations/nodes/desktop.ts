/*
 * Runs the steps that reach the person's desktop: a notification, opening an address or path, and
 * a palette command. Each step checks its filled fields first and throws before anything is sent,
 * so a failed check has no effect outside.
 */
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { filledText, projectOf, type RunNode } from '../run-context.ts'

const notify: RunNode = context => {
  const { backend, node } = context
  const title = filledText(context, 'title').trim()
  if (!title) throw new Error('The notification has no title.')
  // Any other urgency, also a missing one, becomes 'normal'.
  const urgency = node.data.urgency === 'low' || node.data.urgency === 'high' ? node.data.urgency : 'normal'
  backend.emit('automation:notification', { title, body: filledText(context, 'body'), urgency })
}
const open: RunNode = async context => {
  const { invoke, node } = context
  if (node.data.targetKind !== 'file') {
    const url = filledText(context, 'url').trim()
    if (!URL.canParse(url)) throw new Error('This is no address that could be opened.')
    await invoke('open_url', { url })
    return
  }
  const name = filledText(context, 'path').trim()
  if (!name) throw new Error('There is no path.')
  // The lookahead replaces ~ only before a slash, so ~/a gets the home folder and ~a stays. The
  // callback keeps a $ in the home path from being read as a replacement pattern.
  const path = name.startsWith('file://') ? fileURLToPath(name) : name.replace(/^~(?=\/)/, () => homedir())
  // An absolute path wins over the project's folder; a relative one is resolved from it.
  await invoke('open_path', { path: resolve(projectOf(context).path, path) })
}
const runPaletteCommand: RunNode = async context => {
  const { commandId } = context.node.data
  if (typeof commandId !== 'string') throw new Error('No command is chosen.')
  await context.askPage('runCommandPalette', { commandId })
}

export const desktopNodes = {
  sendNotificationAction: notify,
  openAction: open,
  runCommandPaletteCommandAction: runPaletteCommand,
} satisfies Record<string, RunNode>
