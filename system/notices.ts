import type { ProgramStart } from './programs.ts'

const ON_MAC = `on run argv
display notification (item 1 of argv) with title "Orvo"
end run`
const ON_WINDOWS =
  "Add-Type -AssemblyName System.Windows.Forms; [void][Windows.Forms.MessageBox]::Show($env:ORVO_TEXT, 'Orvo')"

/** The command that shows a message without a window of Orvo; null on Linux, whose desktops have a service for that. */
export function startOfNotice(text: string): (ProgramStart & { env: Record<string, string> }) | null {
  if (process.platform === 'darwin') return { file: 'osascript', args: ['-e', ON_MAC, text], env: {} }
  if (process.platform !== 'win32') return null
  return { file: 'powershell', args: ['-NoProfile', '-Command', ON_WINDOWS], env: { ORVO_TEXT: text } }
}
