// `npm start`: installs, builds and opens the application. `--dev` opens the development build, whose page comes from the
// development server and is updated at every change.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { build } from './build.mjs'
import { installPackages } from './install.mjs'
import { root } from './root.mjs'
import { prepareBrowser } from './system-packages.mjs'

const args = process.argv.slice(2)
const dev = args.includes('--dev')
await prepareBrowser()
await installPackages()
await build(dev ? ['programs'] : undefined)

const env = { ...process.env }
let server
if (dev) {
  const { createServer } = await import('vite')
  server = await createServer({ configFile: join(root, 'vite.config.ts') })
  await server.listen()
  env.ORVO_DEV_SERVER = `http://127.0.0.1:${server.httpServer.address().port}`
}
const host = spawn(
  process.execPath,
  [join(root, 'dist', 'app', 'main.js'), ...args.filter(arg => arg !== '--dev')],
  {
    stdio: 'inherit',
    env,
  },
)
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => host.kill(signal))
host.on('close', async code => {
  await server?.close()
  process.exit(code ?? 1)
})
