// Runs under Linux: starts the browser for `bridge.cjs`, and ends it when the connection closes.
import { spawn } from 'node:child_process'
import { createServer } from 'node:net'
/**
 * Turns a Windows path on drive Z: into the Linux path behind it: `--dir=Z:\tmp\a` becomes
 * `--dir=/tmp/a`. The path ends at a comma.
 */
const toUnix = text => text.replace(/Z:[\\/][^,]*/i, path => path.slice(2).replaceAll('\\', '/'))
createServer(socket => {
  let head = Buffer.alloc(0)
  // The first line is a JSON list of arguments and may arrive in several chunks, so they are
  // collected up to the line break.
  const begin = data => {
    head = Buffer.concat([head, data])
    const end = head.indexOf(10)
    if (end < 0) return
    socket.off('data', begin)
    const args = JSON.parse(head.subarray(0, end)).map(toUnix)
    const child = spawn('chromium', ['--no-sandbox', '--disable-dev-shm-usage', ...args], {
      stdio: ['ignore', 'inherit', 'inherit', 'pipe', 'pipe'],
    })
    // Bytes that came along with the first line already belong to the browser, and must reach it
    // before the rest of the socket does.
    child.stdio[3].on('error', () => {}).write(head.subarray(end + 1))
    socket.pipe(child.stdio[3])
    child.stdio[4].pipe(socket)
    child.on('exit', () => socket.destroy())
    socket.on('close', () => child.kill())
  }
  socket.on('data', begin).on('error', () => {})
}).listen(Number(process.env.RELAY_PORT), '127.0.0.1')
