import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout } from 'node:timers/promises'
import { startOf } from './programs.ts'

const FAILURE_MS = 3000

/** What opens a file, a folder or an address as the person has chosen for its kind. */
export function openerOf(target: string): [program: string, ...args: string[]] {
  if (process.platform === 'darwin') return ['open', target]
  if (process.platform !== 'win32') return ['xdg-open', target]
  // The file manager would take an address with a question in it for a folder.
  return /^[a-z][\w+.-]+:/i.test(target)
    ? ['rundll32', 'url.dll,FileProtocolHandler', target]
    : ['explorer', target]
}

/** Starts a program that lives on by itself; its arguments never pass a shell. */
export async function launch(program: string, args: readonly string[]): Promise<ChildProcess> {
  const { file, args: given, verbatim = false } = startOf(program, args)
  const child = spawn(file, given, {
    detached: !verbatim,
    stdio: 'ignore',
    windowsHide: verbatim,
    windowsVerbatimArguments: verbatim,
  })
  await once(child, 'spawn')
  child.unref()
  return child
}

/** False when the system has nothing that opens it. */
export async function openBySystem(target: string): Promise<boolean> {
  const [program, ...args] = openerOf(target)
  const child = await launch(program, args).catch(() => null)
  // The file manager of Windows tells a failure also when all went well.
  if (!child || program === 'explorer') return child !== null
  // An opener tells at once that it fails; it may also stay for as long as the file is open.
  const ended = once(child, 'exit').then(([code]) => code === 0)
  return Promise.race([ended, setTimeout(FAILURE_MS, true, { ref: false })])
}
