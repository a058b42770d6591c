import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type {
  ScreenshotCapture,
  ScreenshotCaptureMode,
  ScreenshotCommands,
} from '@shared/contract/screenshots.ts'
import { remove, removeFile } from '@system/files.ts'
import { type AppWindow, askPortalForScreenshot, XDisplay } from '../runtime/index.ts'
import { encodePng } from './png.ts'

/** How long taking a screenshot may take. This is enough for a large screen and a busy display. */
const PATIENCE_MS = 5000
const KEPT_MS = 60_000
/** Wait for the fade-out animation of a minimized window. */
const FADING_MS = 400
const NOTHING_TAKEN = 'No screenshot was taken.'
/** PowerShell script for a picture of all screens. Unless it sets `DpiAwareness`, Windows leaves out a part of an enlarged screen. */
const WINDOWS_SCRIPT = `
Add-Type -Namespace Orvo -Name Screen -MemberDefinition '[DllImport("shcore.dll")] public static extern int SetProcessDpiAwareness(int value);'
[void][Orvo.Screen]::SetProcessDpiAwareness(2)
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$s = [System.Windows.Forms.SystemInformation]::VirtualScreen
$b = New-Object System.Drawing.Bitmap $s.Width, $s.Height
[System.Drawing.Graphics]::FromImage($b).CopyFromScreen($s.Location, [System.Drawing.Point]::Empty, $s.Size)
$b.Save($env:ORVO_PATH, [System.Drawing.Imaging.ImageFormat]::Png)`

interface Picture {
  data: Buffer
  width: number
  height: number
}

async function takeFromDisplay(): Promise<Picture | null> {
  const shown = await XDisplay.use(display => display.picture(display.root), PATIENCE_MS)
  if (!shown) return null
  const { height, pixels, width } = shown
  return { data: await encodePng(pixels, width, height), width, height }
}
/** Uses the portal, which asks the person and can select a part of the screen. */
async function takeFromDesktop(mode: ScreenshotCaptureMode): Promise<Picture | null> {
  const path = await askPortalForScreenshot(mode === 'zone')
  if (path === null) throw new Error(NOTHING_TAKEN)
  return path === undefined ? null : { data: await readFile(path), width: 0, height: 0 }
}

/**
 * Uses the tools of macOS and Windows. The path is passed as an environment variable, so that it can't be interpreted as a part
 * of the script.
 */
async function takeBySystem(mode: ScreenshotCaptureMode): Promise<Picture> {
  const path = join(tmpdir(), `orvo-${randomUUID()}.png`)
  const run = promisify(execFile)
  try {
    if (process.platform === 'darwin') {
      const choice = { zone: ['-i', '-s'], window: ['-i', '-w'], screen: [] }[mode]
      await run('screencapture', ['-x', ...choice, path])
    } else
      await run('powershell', ['-NoProfile', '-STA', '-Command', WINDOWS_SCRIPT], {
        env: { ...process.env, ORVO_PATH: path },
        windowsHide: true,
      })
    const data = await readFile(path).catch(() => null)
    if (!data) throw new Error(NOTHING_TAKEN)
    return { data, width: 0, height: 0 }
  } finally {
    await removeFile(path)
  }
}
async function takePicture(mode: ScreenshotCaptureMode): Promise<Picture | null> {
  if (process.platform !== 'linux') return takeBySystem(mode)
  // Under Wayland the X display only shows X windows.
  const shown = process.env.WAYLAND_DISPLAY ? null : await takeFromDisplay()
  return shown ?? takeFromDesktop(mode)
}

const nameOf = (now: Date) =>
  `screenshot-${now.toISOString().slice(0, 19).replace('T', '-').replaceAll(':', '')}.png`

async function takeWithout(window: AppWindow, mode: ScreenshotCaptureMode): Promise<Picture | null> {
  await window.setState('minimized')
  await new Promise(done => setTimeout(done, FADING_MS))
  try {
    return await takePicture(mode)
  } finally {
    await window.focus()
  }
}

type Request = ScreenshotCommands['capture_screenshot']['payload']
/** Saves screenshots in a folder that only keeps the latest one. */
export function createScreenshotTaker(
  folder: string,
): (request: Request, from: AppWindow) => Promise<ScreenshotCapture> {
  // Deletes files of an earlier run.
  remove(folder).catch(() => {})
  return async ({ mode, withoutWindow }, from) => {
    const picture = await (withoutWindow ? takeWithout(from, mode) : takePicture(mode))
    if (!picture) throw new Error('This desktop gives no pictures of its screen.')
    const { data, height, width } = picture
    await remove(folder)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const name = nameOf(new Date())
    const path = join(folder, name)
    await writeFile(path, data, { mode: 0o600 })
    // The page has loaded it by then, and a screenshot may contain secrets.
    setTimeout(() => removeFile(path).catch(() => {}), KEPT_MS).unref()
    return { mode, name, path, width, height }
  }
}
