import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

const ENTRY = 'orvo-links.desktop'

/** One argument of a desktop entry's command line. Some tools take the first one as it stands, quotes and all. */
function quoteArgument(argument: string): string {
  const plain = argument.replaceAll('%', '%%')
  if (/^[\w%+,./:=@-]+$/.test(plain)) return plain
  // Escaped for the argument's quotes, and once more for the line as a whole.
  return `"${plain.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`
}

export function linkHandlerEntry(command: string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Orvo',
    `Exec=${command.map(quoteArgument).join(' ')} %u`,
    'NoDisplay=true',
    'MimeType=x-scheme-handler/orvo;',
    '',
  ].join('\n')
}

/** Lets the desktop open `orvo:` links with this installation. */
export function registerLinkHandler(command: string[]): void {
  if (process.platform !== 'linux') return
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const file = join(folder, ENTRY)
  const entry = linkHandlerEntry(command)
  const failed = (error: Error | null) => {
    if (error) console.error('[links] the desktop does not open orvo: links with Orvo:', error.message)
  }
  try {
    if (existsSync(file) && readFileSync(file, 'utf8') === entry) return
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, entry)
    execFile('xdg-mime', ['default', ENTRY, 'x-scheme-handler/orvo'], failed)
  } catch (error) {
    failed(error as Error)
  }
}
