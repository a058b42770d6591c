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

const { execFileSync } = processes
/** Lists `with-console.exe` as the program that it has started, as it would be without Wine. */
processes.execFileSync = (program, ...rest) => {
  const told = execFileSync(program, ...rest)
  if (!/fastlist/.test(program)) return told
  let rows = told.split(/\r?\n/).map(row => row.split('\t'))
  for (const own of rows.filter(([, , name]) => name === 'with-console.exe')) {
    const started = rows.find(([, parent]) => parent === own[0])
    if (!started) continue
    own[2] = started[2]
    rows = rows.filter(row => row !== started)
    for (const row of rows) if (row[1] === started[0]) row[1] = own[0]
  }
  return rows.map(row => row.join('\t')).join('\n')
}

// Wine gives the last change of a folder as the time when it was made, so Orvo would take a changed repository for another one.
const fs = require('node:fs')
const { statSync } = fs
fs.statSync = (...given) => {
  const found = statSync(...given)
  if (found) found.birthtimeMs = typeof found.ino === 'bigint' ? 0n : 0
  return found
}
