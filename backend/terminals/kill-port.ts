import { execFile } from 'node:child_process'
import { readdir, readFile, readlink } from 'node:fs/promises'
import { connect } from 'node:net'
import { promisify } from 'node:util'
import { isRunning, readProcess } from '@system/processes.ts'
import { isOfOtherUser } from '@system/runs.ts'

const run = promisify(execFile)
const GRACE_MS = 1500
const LISTENING = '0A'

interface Listener {
  name: string
  pid: number
}

/** Finds the sockets that listen on a port. Returns them in the form of the links in `/proc/<pid>/fd`. */
async function findSockets(port: number): Promise<Set<string>> {
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map(name => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')),
  )
  const wanted = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const rows = tables.flatMap(table => table.split('\n').slice(1)).map(line => line.trim().split(/\s+/))
  return new Set(
    rows
      .filter(([, address, , state]) => address?.endsWith(wanted) && state === LISTENING)
      .map(row => `socket:[${row[9]}]`),
  )
}
async function holdsSocket(pid: string, sockets: Set<string>): Promise<boolean> {
  const files = await readdir(`/proc/${pid}/fd`).catch(() => [])
  const links = await Promise.all(files.map(file => readlink(`/proc/${pid}/fd/${file}`).catch(() => '')))
  return links.some(link => sockets.has(link))
}
async function findOnLinux(port: number): Promise<Listener[]> {
  const sockets = await findSockets(port)
  if (!sockets.size) return []
  const pids = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
  const holders = await Promise.all(pids.map(async pid => ((await holdsSocket(pid, sockets)) ? pid : null)))
  return Promise.all(
    holders
      .filter(pid => pid !== null)
      .map(async pid => ({
        pid: Number(pid),
        name: (await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => 'process')).trim(),
      })),
  )
}
/**
 * Finds the ids of listening processes in the output of `netstat`. The column with the state is translated into the system's
 * language, so the remote port 0 is the sign.
 */
export function readNetstat(table: string, port: number): number[] {
  const rows = table.split('\n').map(line => line.trim().split(/\s+/))
  const listening = rows.filter(
    ([kind, own, other]) => kind === 'TCP' && own?.endsWith(`:${port}`) && other?.endsWith(':0'),
  )
  return [...new Set(listening.map(row => Number(row.at(-1))))]
}
const withName = (pid: number): Listener => ({ pid, name: readProcess(pid)?.name ?? 'process' })
async function findOnWindows(port: number): Promise<Listener[]> {
  const { stdout } = await run('netstat', ['-ano'], { windowsHide: true })
  return readNetstat(stdout, port).map(withName)
}
async function findElsewhere(port: number): Promise<Listener[]> {
  // `lsof` exits with an error if nothing listens there. It is asked only for ids, because it cuts the names of programs.
  const asked = run('lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-t']).catch(() => ({ stdout: '' }))
  return (await asked).stdout.split('\n').filter(Boolean).map(Number).map(withName)
}

const FINDERS: Partial<Record<NodeJS.Platform, (port: number) => Promise<Listener[]>>> = {
  linux: findOnLinux,
  win32: findOnWindows,
}

/**
 * Tells if a port is in use, by connecting to it. If another user's process listens there, such as a container's, that process
 * can't be found.
 */
const isTaken = (port: number) =>
  new Promise<boolean>(resolve => {
    const socket = connect({ port, host: 'localhost' })
    const answer = (taken: boolean) => () => {
      resolve(taken)
      socket.destroy()
    }
    socket.once('connect', answer(true)).once('error', answer(false)).setTimeout(GRACE_MS, answer(false))
  })

/** Lists the processes that listen on a port. Fails if they can't be ended. */
export async function listOnPort(port: number): Promise<Listener[]> {
  if (!Number.isInteger(port) || port < 1 || port > 65_535)
    throw new Error('Enter a TCP port from 1 to 65535.')
  const found = await (FINDERS[process.platform] ?? findElsewhere)(port)
  const own = found.find(({ pid }) => pid === process.pid || pid === process.ppid || pid === 1)
  if (own) throw new Error(`Port ${port} belongs to Orvo itself (${own.name}).`)
  // Windows also names the programs of other users and of the system.
  const endable = found.filter(({ pid }) => !isOfOtherUser(pid))
  if (!endable.length && (found.length || (await isTaken(port))))
    throw new Error(`Port ${port} is used by a program of another user, which Orvo may not stop.`)
  return endable
}
/** Ends what listens on a port. With `pids`, only those processes that the person was asked about. */
export async function killOnPort(
  port: number,
  pids?: readonly number[],
): Promise<{ port: number; killed: Listener[] }> {
  const found = (await listOnPort(port)).filter(({ pid }) => !pids || pids.includes(pid))
  for (const { pid } of found) process.kill(pid, 'SIGTERM')
  for (const end = Date.now() + GRACE_MS; Date.now() < end && found.some(({ pid }) => isRunning(pid));)
    await new Promise(resolve => setTimeout(resolve, 50))
  for (const { pid } of found) if (isRunning(pid)) process.kill(pid, 'SIGKILL')
  return { port, killed: found }
}
