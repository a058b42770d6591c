import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { APP_LINK_SCHEME } from '@shared/app-links.ts'
import { quoteDesktopArgument } from '@shared/desktop-entry.ts'
import { withoutTerminal } from '@system/own-start.ts'
import { applicationData } from '@system/places.ts'

const ENTRY = 'orvo-links.desktop'
const REGISTER_ON_MAC =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister'
const MIME_TYPE = `x-scheme-handler/${APP_LINK_SCHEME}`

/**
 * Shows Orvo in the desktop's menu and gives it the links. `identity` are the lines by which the desktop knows our windows.
 */
export function desktopEntry(command: string[], identity: string[] = []): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Orvo',
    'Comment=A workbench for people who write software',
    'Categories=Development;',
    `Exec=${command.map(quoteDesktopArgument).join(' ')} %u`,
    ...identity,
    `MimeType=${MIME_TYPE};`,
    '',
  ].join('\n')
}

/**
 * Starts this installation with a link. `xdg-open` knows no quotes in an entry's command, so a path with blanks has to
 * stand in a script of its own.
 */
export function linkLauncher(command: string[]): string {
  const quoted = command.map(argument => `'${argument.replaceAll("'", `'\\''`)}'`)
  return `exec ${quoted.join(' ')} "$@"\n`
}

/** False when the file already says so. */
function write(file: string, text: string): boolean {
  if (existsSync(file) && readFileSync(file, 'utf8') === text) return false
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return true
}

/** For a script that runs as an application: macOS hands links over to nothing else. */
export function linkApplicationSource(command: string[]): string {
  const words = command.map(word => `quoted form of "${word.replace(/["\\]/g, '\\$&')}"`).join(' & " " & ')
  const start = (link: string) => `do shell script ${words}${link} & " >/dev/null 2>&1 &"`
  return `on open location link
  ${start(' & " " & quoted form of link')}
end open location
on run
  ${start('')}
end run
`
}
/** Makes that application beside the person's records, once for each command, and shows it to the system. */
async function registerOnMac(command: string[]): Promise<void> {
  const folder = join(applicationData(), 'Orvo')
  const [bundle, source] = [join(folder, 'Orvo.app'), join(folder, 'open-link.applescript')]
  if (!write(source, linkApplicationSource(command)) && existsSync(bundle)) return
  const run = promisify(execFile)
  await run('osacompile', ['-o', bundle, source])
  const entries = {
    CFBundleIdentifier: 'app.orvo.Orvo',
    LSUIElement: true,
    CFBundleURLTypes: [{ CFBundleURLName: 'Orvo', CFBundleURLSchemes: [APP_LINK_SCHEME] }],
  }
  for (const [name, value] of Object.entries(entries))
    await run('plutil', [
      '-replace',
      name,
      '-json',
      JSON.stringify(value),
      join(bundle, 'Contents', 'Info.plist'),
    ])
  // Its signature was for what stood there before.
  await run('codesign', ['--force', '--sign', '-', bundle])
  await run(REGISTER_ON_MAC, ['-f', bundle])
}

interface WindowIdentity {
  /** The picture that stands for our windows in the desktop's lists. */
  icon: string
  windowClass: string
}

/** What is added to the registry, where Windows looks for who opens `orvo:` links. */
function registryEntries(command: string[]): string[][] {
  const scheme = `HKCU\\Software\\Classes\\${APP_LINK_SCHEME}`
  const opener = [...command, '%1'].map(argument => `"${argument}"`).join(' ')
  return [
    [scheme, '/ve', '/d', 'URL:Orvo'],
    [scheme, '/v', 'URL Protocol', '/d', ''],
    [`${scheme}\\shell\\open\\command`, '/ve', '/d', opener],
  ]
}

/** Lets the desktop open this installation from its menu and by `orvo:` links, and show our windows under our name. */
export function registerLinkHandler(host: string[], { icon, windowClass }: WindowIdentity): void {
  const command = withoutTerminal(host)
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const launcher = join(data, 'orvo', 'open-link.sh')
  const identity = [`Icon=${icon}`, `StartupWMClass=${windowClass}`]
  const failed = (error: Error | null) => {
    if (error) console.error('[links] the desktop does not open orvo: links with Orvo:', error.message)
  }
  if (process.platform === 'win32')
    for (const entry of registryEntries(command)) execFile('reg', ['add', ...entry, '/f'], failed)
  if (process.platform === 'darwin') registerOnMac(command).catch(failed)
  if (process.platform !== 'linux') return
  try {
    write(launcher, linkLauncher(command))
    if (write(join(data, 'applications', ENTRY), desktopEntry(['/bin/sh', launcher], identity)))
      execFile('xdg-mime', ['default', ENTRY, MIME_TYPE], failed)
  } catch (error) {
    failed(error as Error)
  }
}
