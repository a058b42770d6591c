// Loaded by every Node.js process. Wine 8 rejects libuv's options for "keep alive", which would break `fetch` and npm.
require('node:net').Socket.prototype.setKeepAlive = function () {
  return this
}
// Starts a Linux browser in place of one for Windows.
const processes = require('node:child_process')
const { spawn } = processes
processes.spawn = (program, ...rest) =>
  program === process.env.ORVO_BROWSER && Array.isArray(rest[0])
    ? spawn(process.execPath, [require('node:path').join(__dirname, 'bridge.cjs'), ...rest[0]], {
        ...rest[1],
        env: { ...process.env, ...rest[1]?.env, ORVO_BROWSER: '' },
      })
    : spawn(program, ...rest)
