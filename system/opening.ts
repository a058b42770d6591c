import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { realpath, stat } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'
import { promisify } from 'node:util'
import { personEnvironment } from './person-environment.ts'
import { startOf } from './programs.ts'

const FAILURE_MS = 3000

/** The command that opens a file, folder or address with the person's default program. */
export function openerOf(target: string): [program: string, ...args: string[]] {
  if (process.platform === 'darwin') return ['open', target]
  if (process.platform !== 'win32') return ['xdg-open', target]
  // `explorer` would take an address with a query for a folder.
  return /^[a-z][\w+.-]+:/i.test(target)
    ? ['rundll32', 'url.dll,FileProtocolHandler', target]
    : ['explorer', target]
}

/** File types that every system displays and none runs. */
const DOCUMENTS =
  /\.(avif|bmp|csv|docx|flac|gif|html?|jpe?g|json|log|md|mkv|mov|mp3|mp4|od[pst]|ogg|pdf|png|pptx|svg|txt|wav|webm|webp|xlsx)$/i

/** The default text editor on Linux. `xdg-open` uses it only for files of a text type. */
async function findTextEditor(): Promise<string | null> {
  const asked = promisify(execFile)('xdg-mime', ['query', 'default', 'text/plain'])
  return (await asked.catch(() => null))?.stdout.trim() || null
}

/**
 * The command that shows a file or folder without running it. The system would run a project's `.bat`, `.command` or `.desktop`
 * file, so such files are opened as text. Null without a text editor.
 */
export async function viewerOf(path: string): Promise<[program: string, ...args: string[]] | null> {
  // A link to a program may be named like a picture.
  const real = await realpath(path)
  const isFolder = (await stat(real)).isDirectory()
  // Applications on macOS are folders whose names have an extension.
  if (isFolder && process.platform === 'darwin' && /\.\w+$/.test(real)) return ['open', '-R', real]
  if (isFolder || DOCUMENTS.test(real)) return openerOf(real)
  if (process.platform === 'darwin') return ['open', '-t', real]
  if (process.platform === 'win32') return ['notepad', real]
  const editor = await findTextEditor()
  return editor ? ['gtk-launch', editor, real] : null
}

/** Source of a script that names the application in which macOS opens an address. */
const ASK_MAC = `ObjC.import('AppKit')
function run([url]) {
  return ObjC.unwrap($.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(url)).path)
}`

/**
 * The command that opens an address with the person's own program for it. On macOS, `open` gives it to any running copy of that
 * program. If Orvo's window is one, the address would come back to Orvo without end. Started by itself, the program passes it on to
 * the copy that has the person's profile.
 */
export async function openerOfAddress(url: string, drawsWindow: string): Promise<[string, ...string[]]> {
  if (process.platform !== 'darwin') return openerOf(url)
  const asked = promisify(execFile)('osascript', ['-l', 'JavaScript', '-e', ASK_MAC, url])
  const application = (await asked.catch(() => null))?.stdout.trim()
  return application && drawsWindow.startsWith(`${application}/`) ? [drawsWindow, url] : openerOf(url)
}

/** Starts a program that keeps running after Orvo ends. No shell interprets its arguments. */
export async function launch(program: string, args: readonly string[]): Promise<ChildProcess> {
  const { file, args: given, verbatim = false } = startOf(program, args)
  const child = spawn(file, given, {
    detached: !verbatim,
    env: personEnvironment(),
    stdio: 'ignore',
    windowsHide: verbatim,
    windowsVerbatimArguments: verbatim,
  })
  await once(child, 'spawn')
  child.unref()
  return child
}

/** Opens a file, folder or address with the system's program for it; false if there is none. */
export async function openBySystem(target: string, [program, ...args] = openerOf(target)): Promise<boolean> {
  const child = await launch(program, args).catch(() => null)
  // `explorer` returns an error code even if it succeeded.
  if (!child || program === 'explorer') return child !== null
  // An opener fails quickly. If it succeeds, it may run for as long as the file is open.
  const ended = once(child, 'exit').then(([code]) => code === 0)
  return Promise.race([ended, setTimeout(FAILURE_MS, true, { ref: false })])
}
