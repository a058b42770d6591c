import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** Systems limit the length of a command line, and Windows that of a variable to 32,767 letters. */
const AT_ONCE = 50

const MAC_SCRIPT = `ObjC.import('Foundation')
function run(paths) {
  for (const path of paths)
    $.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError($.NSURL.fileURLWithPath(path), null, null)
}`
/** Only fixed disks have a recycle bin. On others, Windows would delete the file for good. */
const WINDOWS_SCRIPT = `Add-Type -AssemblyName Microsoft.VisualBasic
foreach ($path in ConvertFrom-Json $env:ORVO_TRASHED) {
  if ([IO.DriveInfo]::new([IO.Path]::GetPathRoot($path)).DriveType -eq 'Fixed') {
    [Microsoft.VisualBasic.FileIO.FileSystem]::DeleteFile($path, 'OnlyErrorDialogs', 'SendToRecycleBin')
  }
}`

/** Moves a file as the desktops of Linux do, so that their file managers list it and can put it back. */
async function trashOnLinux(path: string): Promise<void> {
  const trash = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash')
  for (const folder of ['files', 'info']) await mkdir(join(trash, folder), { recursive: true, mode: 0o700 })
  const now = new Date()
  const date = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  const from = path.split('/').map(encodeURIComponent).join('/')
  const note = (name: string) =>
    writeFile(
      join(trash, 'info', `${name}.trashinfo`),
      `[Trash Info]\nPath=${from}\nDeletionDate=${date}\n`,
      {
        flag: 'wx',
      },
    ).then(() => name)
  // Another file of this name may be in the trash already.
  const name = await note(basename(path)).catch(() => note(randomUUID()))
  const place = join(trash, 'files', name)
  try {
    await rename(path, place).catch(async (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EXDEV') throw error
      await cp(path, place, { preserveTimestamps: true, verbatimSymlinks: true })
      await rm(path)
    })
  } catch (error) {
    await rm(join(trash, 'info', `${name}.trashinfo`), { force: true })
    throw error
  }
}

/** Moves files to the system's trash. Returns the files that the trash doesn't take. They stay in their place. */
export async function moveToTrash(paths: readonly string[]): Promise<string[]> {
  for (let at = 0; at < paths.length; at += AT_ONCE) {
    const some = paths.slice(at, at + AT_ONCE)
    const moved =
      process.platform === 'darwin'
        ? run('osascript', ['-l', 'JavaScript', '-e', MAC_SCRIPT, ...some])
        : process.platform === 'win32'
          ? run('powershell', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT], {
              env: { ...process.env, ORVO_TRASHED: JSON.stringify(some) },
              windowsHide: true,
            })
          : Promise.all(some.map(trashOnLinux))
    await moved.catch(error => console.error('[trash] some files could not be moved there:', error))
  }
  const left: string[] = []
  for (const path of paths) if (await lstat(path).catch(() => null)) left.push(path)
  return left
}
