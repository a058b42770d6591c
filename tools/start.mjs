// `npm start`: installs, builds and opens the application. `--dev` opens the development build, whose page comes from the
// development server and is updated at every change.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { build, hasBuild } from './build.mjs'
import { chooseBrowser } from './choose-browser.mjs'
import { isInstalled, load } from './install.mjs'
import { root } from './root.mjs'

const args = process.argv.slice(2)
const dev = args.includes('--dev')

/** Runs a step that gives up with a message of its own if it fails. */
async function passes(tool) {
  const step = spawn(process.execPath, [join(root, 'tools', tool)], { stdio: 'inherit' })
  const [code] = await once(step, 'close')
  return code === 0
}

/** Installs and builds what has changed. Without a network, the build from before goes on working with its packages. */
async function prepare() {
  const fetchBrowser = await chooseBrowser()
  if (!isInstalled() && !(await passes('install.mjs'))) {
    if (dev || !hasBuild() || !(await load(root)).passed) process.exit(1)
    console.log('\nUntil that works, Orvo opens as it was built before.')
    return
  }
  await fetchBrowser()
  await build(dev ? ['programs'] : undefined)
}
await prepare()

const env = { ...process.env }
let server
if (dev) {
  const { createServer } = await import('vite')
  server = await createServer({ configFile: join(root, 'vite.config.ts') })
  await server.listen()
  env.ORVO_DEV_SERVER = `http://127.0.0.1:${server.httpServer.address().port}`
}
// Closing the terminal must not end the scripts and agents in Orvo, so it gets a session of its own there. Windows has no sessions,
// so Orvo leaves the console by itself.
const leavesTerminal = !dev && process.stdout.isTTY === true
const isWindows = process.platform === 'win32'
if (leavesTerminal && isWindows) env.ORVO_LEAVES_CONSOLE = '1'
const host = spawn(
  process.execPath,
  [join(root, 'dist', 'app', 'main.js'), ...args.filter(arg => arg !== '--dev')],
  { stdio: ['ignore', 'inherit', 'inherit'], env, detached: leavesTerminal && !isWindows },
)
if (leavesTerminal) {
  process.on('SIGHUP', () => process.exit())
  console.log(`Orvo stays open when this terminal is closed.${isWindows ? '' : ' Ctrl+C here quits it.'}`)
}
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => host.kill(signal))
host.on('close', async code => {
  await server?.close()
  process.exit(code ?? 1)
})
