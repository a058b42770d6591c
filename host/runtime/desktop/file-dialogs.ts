import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename, dirname, isAbsolute, resolve as normalPath } from 'node:path'
import { askPortal, type DialogRequest } from './desktop-portal.ts'

export class DialogUnavailableError extends Error {
  override readonly name = 'DialogUnavailableError'
}

interface Tool {
  command: string
  args: string[]
  env?: Record<string, string>
  /** Tells from the tool's output if the dialog was cancelled. Without this function, every failure of the tool means that. */
  isCancel?: (said: string) => boolean
}

/** Both tools fail with the same code if the dialog is cancelled and if there is no display for it. */
const hadDisplay = (said: string) => !/(?:open|connect to) display/.test(said)
function zenity({ kind, multiple, defaultPath, filters = [] }: DialogRequest): Tool {
  const args = ['--file-selection', '--separator=\n']
  if (kind === 'folder') args.push('--directory', '--title=Choose a folder')
  if (kind === 'save') args.push('--save', '--confirm-overwrite')
  if (multiple) args.push('--multiple')
  if (defaultPath) args.push(`--filename=${defaultPath}${kind === 'folder' ? '/' : ''}`)
  for (const { name, extensions } of filters)
    args.push(`--file-filter=${name} | ${extensions.map(extension => `*.${extension}`).join(' ')}`)
  return { command: 'zenity', args, isCancel: hadDisplay }
}
function kdialog({ kind, multiple, defaultPath, filters = [] }: DialogRequest): Tool {
  const mode = { open: '--getopenfilename', folder: '--getexistingdirectory', save: '--getsavefilename' }[
    kind
  ]
  const pattern = filters
    .map(({ name, extensions }) => `${name} (${extensions.map(extension => `*.${extension}`).join(' ')})`)
    .join(' | ')
  const args = [mode, defaultPath ?? '.', ...(pattern && kind !== 'folder' ? [pattern] : [])]
  if (multiple) args.push('--multiple', '--separate-output')
  return { command: 'kdialog', args, isCancel: hadDisplay }
}
function appleScript({ kind, multiple, defaultPath = '' }: DialogRequest): Tool {
  // The start folder must exist; for a new file its name is suggested.
  const folder = kind === 'folder' ? defaultPath : dirname(defaultPath)
  const hasPlace = isAbsolute(folder) && existsSync(folder)
  const name = kind === 'save' ? basename(defaultPath) : ''
  const place =
    (name && ' default name (item 1 of argv)') +
    (hasPlace ? ' default location (POSIX file (item 2 of argv))' : '')
  const choose = { open: 'choose file', folder: 'choose folder', save: 'choose file name' }[kind]
  const many = multiple && kind !== 'save' ? ' with multiple selections allowed' : ''
  const script = `on run argv
activate
set chosen to (${choose}${place}${many})
if class of chosen is not list then set chosen to {chosen}
set answer to ""
repeat with one in chosen
set answer to answer & POSIX path of one & linefeed
end repeat
return answer
end run`
  const isCancel = (said: string) => said.includes('(-128)')
  return { command: 'osascript', args: ['-e', script, name, folder], isCancel }
}
/** Paths are passed in environment variables, so that they can't be interpreted as part of the script. */
function windowsForms({ kind, multiple = false, defaultPath = '', filters = [] }: DialogRequest): Tool {
  const isFolder = kind === 'folder'
  const dialog = { open: 'OpenFileDialog', folder: 'FolderBrowserDialog', save: 'SaveFileDialog' }[kind]
  const place =
    '$d.InitialDirectory = Split-Path $env:ORVO_PATH; $d.FileName = Split-Path $env:ORVO_PATH -Leaf'
  const script = [
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    'Add-Type -AssemblyName System.Windows.Forms',
    `$d = New-Object System.Windows.Forms.${dialog}`,
    `if ($env:ORVO_PATH) { ${isFolder ? '$d.SelectedPath = $env:ORVO_PATH' : place} }`,
    isFolder ? '' : '$d.Filter = $env:ORVO_FILTER',
    kind === 'open' && multiple ? '$d.Multiselect = $true' : '',
    // Without an owner window the dialog may open behind ours.
    '$o = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }',
    `if ($d.ShowDialog($o) -eq 'OK') { ${isFolder ? '$d.SelectedPath' : '$d.FileNames'} } else { exit 1 }`,
  ]
  const patterns = filters.map(
    ({ name, extensions }) => `${name}|${extensions.map(extension => `*.${extension}`).join(';')}`,
  )
  return {
    command: 'powershell',
    args: ['-NoProfile', '-STA', '-Command', script.filter(Boolean).join('; ')],
    env: { ORVO_PATH: defaultPath, ORVO_FILTER: patterns.join('|') },
  }
}

/** The selected paths, null if cancelled; undefined if the tool isn't installed. */
function ask({ command, args, env, isCancel = () => true }: Tool): Promise<string[] | null | undefined> {
  return new Promise((resolve, reject) =>
    execFile(command, args, { env: { ...process.env, ...env } }, (error, output, said) => {
      // The error code is a string if the program could not be started.
      if (typeof error?.code === 'string') resolve(undefined)
      else if (error && !isCancel(said)) reject(new DialogUnavailableError(said.trim() || error.message))
      else if (error) resolve(null)
      // macOS writes a slash behind each folder.
      else resolve(output.split(/\r?\n/).flatMap(path => (path ? normalPath(path) : [])))
    }),
  )
}

type FilePicker = (choice: {
  multiple: boolean
  extensions: string[]
}) => Promise<string[] | null | undefined>
let pickInBrowser: FilePicker | null = null
/** Sets the browser's file dialog, which works on every system but can't choose folders or new files. */
export function offerFilePicker(picker: FilePicker): void {
  pickInBrowser = picker
}

/** Opens the system's file dialog; null if cancelled. */
export async function showDialog(request: DialogRequest): Promise<string[] | null> {
  const { kind, multiple = false, filters = [] } = request
  if (kind === 'open') {
    const extensions = filters.flatMap(filter => filter.extensions).filter(extension => extension !== '*')
    const chosen = await pickInBrowser?.({ multiple, extensions })
    if (chosen !== undefined) return chosen?.length ? chosen : null
  }
  const tools = { darwin: [appleScript], win32: [windowsForms] }[process.platform as 'darwin' | 'win32']
  const asked = tools
    ? tools.map(tool => () => ask(tool(request)))
    : [() => askPortal(request), () => ask(zenity(request)), () => ask(kdialog(request))]
  for (const attempt of asked) {
    const chosen = await attempt()
    if (chosen !== undefined) return chosen?.length ? chosen : null
  }
  throw new DialogUnavailableError('This system has no file dialog; install zenity or kdialog to get one.')
}
