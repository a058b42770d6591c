import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { realpath, stat } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'
import { promisify } from 'node:util'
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

/** Kinds that every system shows and none runs. */
const DOCUMENTS =
  /\.(avif|bmp|csv|docx|flac|gif|html?|jpe?g|json|log|md|mkv|mov|mp3|mp4|od[pst]|ogg|pdf|png|pptx|svg|txt|wav|webm|webp|xlsx)$/i

/** The text editor of the Linux desktop, which `xdg-open` takes only for what calls itself a text. */
async function findTextEditor(): Promise<string | null> {
  const asked = promisify(execFile)('xdg-mime', ['query', 'default', 'text/plain'])
  return (await asked.catch(() => null))?.stdout.trim() || null
}

/**
 * What shows a file or folder without running it. A project may bring a `.bat`, `.command` or `.desktop` file, which the system would
 * start as a program; such a file is shown as text. Null without a text editor.
 */
export async function viewerOf(path: string): Promise<[program: string, ...args: string[]] | null> {
  // The link to a program may have the name of a picture.
  const real = await realpath(path)
  const isFolder = (await stat(real)).isDirectory()
  // Programs of macOS are folders with such a name.
  if (isFolder && process.platform === 'darwin' && /\.\w+$/.test(real)) return ['open', '-R', real]
  if (isFolder || DOCUMENTS.test(real)) return openerOf(real)
  if (process.platform === 'darwin') return ['open', '-t', real]
  if (process.platform === 'win32') return ['notepad', real]
  const editor = await findTextEditor()
  return editor ? ['gtk-launch', editor, real] : null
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
export async function openBySystem(target: string, [program, ...args] = openerOf(target)): Promise<boolean> {
  const child = await launch(program, args).catch(() => null)
  // The file manager of Windows tells a failure also when all went well.
  if (!child || program === 'explorer') return child !== null
  // An opener tells at once that it fails; it may also stay for as long as the file is open.
  const ended = once(child, 'exit').then(([code]) => code === 0)
  return Promise.race([ended, setTimeout(FAILURE_MS, true, { ref: false })])
}
