import type { ProgramStart } from './programs.ts'
import { writeHostScript } from './script-host.ts'

const ON_MAC = `on run argv
display notification (item 1 of argv) with title "Orvo"
end run`
const ON_WINDOWS = `var shell = new ActiveXObject('WScript.Shell')
shell.Popup(shell.Environment('PROCESS').Item('ORVO_TEXT'), 0, 'Orvo', 48)
`

/** The command that shows a message without a window of Orvo; null on Linux, whose desktops have a service for that. */
export function startOfNotice(text: string): (ProgramStart & { env: Record<string, string> }) | null {
  if (process.platform === 'darwin') return { file: 'osascript', args: ['-e', ON_MAC, text], env: {} }
  if (process.platform !== 'win32') return null
  const args = ['//E:jscript', writeHostScript('notice.js', ON_WINDOWS)]
  return { file: 'wscript.exe', args, env: { ORVO_TEXT: text } }
}
