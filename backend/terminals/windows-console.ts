import { execFile } from 'node:child_process'

/** Exit code of the script below for a program that takes single keys. Failures of PowerShell have others. */
const BY_KEY = 3
/**
 * Reads how a console passes on what is typed. Windows tells that only to programs in the console, so this one enters it. The bit 2
 * stands for whole lines.
 */
const SCRIPT = `$api = Add-Type -PassThru -Namespace Orvo -Name Consoles -MemberDefinition '
[DllImport("kernel32.dll")] public static extern bool FreeConsole();
[DllImport("kernel32.dll")] public static extern bool AttachConsole(int process);
[DllImport("kernel32.dll")] public static extern bool GetConsoleMode(IntPtr input, out int mode);
[DllImport("kernel32.dll", CharSet = CharSet.Unicode)]
public static extern IntPtr CreateFile(string name, uint access, uint share, IntPtr security, uint how, uint flags, IntPtr like);'
$mode = 2
[void]$api::FreeConsole()
if ($api::AttachConsole([int]$env:ORVO_CONSOLE)) {
  $typed = $api::CreateFile('CONIN$', 3221225472, 3, [IntPtr]::Zero, 3, 0, [IntPtr]::Zero)
  [void]$api::GetConsoleMode($typed, [ref]$mode)
  [void]$api::FreeConsole()
}
if (-not ($mode -band 2)) { exit ${BY_KEY} }`

/**
 * Tells if the program in front of a shell on Windows takes single keys, as editors, `ssh` and `wsl` do. False if the system doesn't
 * tell. Takes about a second.
 */
export const takesSingleKeys = (shell: number): Promise<boolean> =>
  new Promise(resolve => {
    const env = { ...process.env, ORVO_CONSOLE: `${shell}` }
    execFile(
      'powershell',
      ['-NoProfile', '-NonInteractive', '-Command', SCRIPT],
      { env, windowsHide: true },
      error => resolve(error?.code === BY_KEY),
    )
  })
