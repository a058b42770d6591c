import { spawn } from 'node:child_process'

const FAILURE_MS = 3000

/** Opens an address with the person's own browser. The caller has checked what kind of address it is. */
export function openExternal(url: string): Promise<void> {
  const [command, ...args] = {
    darwin: ['open', url],
    win32: ['rundll32', 'url.dll,FileProtocolHandler', url],
  }[process.platform as 'darwin' | 'win32'] ?? ['xdg-open', url]
  return new Promise((resolve, reject) => {
    const child = spawn(command!, args, { detached: true, stdio: 'ignore' })
    child.on('error', () => reject(new Error(`Could not open ${url}: this system has no ${command}.`)))
    // It tells at once that there is no browser; it may also stay for as long as the browser is open.
    child.on('exit', code =>
      code ? reject(new Error(`No browser was found that opens ${url}.`)) : resolve(),
    )
    child.on('spawn', () => {
      child.unref()
      setTimeout(resolve, FAILURE_MS).unref()
    })
  })
}
