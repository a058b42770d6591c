// Loaded by each Node.js. Wine 8 refuses the options that libuv sets for "keep alive": `fetch` and npm then can't connect.
require('node:net').Socket.prototype.setKeepAlive = function () {
  return this
}
// A browser of Linux stands in for one of Windows.
const processes = require('node:child_process')
const { spawn } = processes
processes.spawn = (program, ...rest) =>
  program === process.env.ORVO_BROWSER && Array.isArray(rest[0])
    ? spawn(process.execPath, [require('node:path').join(__dirname, 'bridge.cjs'), ...rest[0]], {
        ...rest[1],
        env: { ...process.env, ...rest[1]?.env, ORVO_BROWSER: '' },
      })
    : spawn(program, ...rest)
