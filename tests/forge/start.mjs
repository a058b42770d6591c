// Runs a simulated code forge, for trying the application without an account:
//
//   node tests/forge/start.mjs            acme/app: a pull request of 300 files with 500 comments; acme/busy: 1,000 pull requests
//   node tests/forge/start.mjs --small    the same with one file and three pull requests, ready at once
//   node tests/forge/start.mjs --slow     every response is delayed by 150 ms
//
// The script prints the command that starts Orvo signed in as Bob, and the two folders to add as projects. Commands can be typed
// while it is running: "slow" (or "slow 2000") and "quick", "down" and "up", "queue" (pull requests wait in a merge queue),
// "merge" (merges those), "pass" (all checks succeed), "push" (Ann adds a commit to the first pull request), "comment".
// Ctrl+C ends it and deletes its folder. "Connect" works, too: the verification page signs Bob in.
import { createInterface } from 'node:readline'
import { runnerImport } from 'vite'

const options = new Set(process.argv.slice(2))
const { module } = await runnerImport(new URL('seeded-forge.ts', import.meta.url).pathname, {
  configFile: false,
  logLevel: 'error',
  resolve: { alias: { '@system': new URL('../../system', import.meta.url).pathname } },
})
const large = !options.has('--small')
if (large) console.log('Making the large repository …')
const { forge, sample, app, busy, bin } = await module.seedForge({ large })
forge.latencyMs = options.has('--slow') ? 150 : 0

console.log(`
Start Orvo with

  PATH=${bin}:$PATH ORVO_GITHUB_ADDRESS=${forge.base} ORVO_GITHUB_CLIENT_ID=stand-in npm start

and add these folders as projects:

  ${app}
  ${busy}
`)

const repo = forge.repositories.get('acme/app')
const pull = repo.pulls.get(1)
const commands = {
  slow: ms => (forge.latencyMs = Number(ms) || 150),
  quick: () => (forge.latencyMs = 0),
  down: () => (forge.interfere = request => !!request.socket.destroy()),
  up: () => (forge.interfere = undefined),
  merge: () => forge.mergeWaiting(repo),
  queue: () => (repo.mergeQueue = true),
  comment: () => forge.addComment(repo, pull, 'ann', `It is ${new Date().toLocaleTimeString()}.`),
  pass() {
    for (const check of [...repo.checks.values()].flat())
      Object.assign(check, { status: 'COMPLETED', conclusion: 'SUCCESS' })
    forge.touch(pull)
  },
  push() {
    const work = 'work-acme-app'
    // The branch is fetched first, as others also push to it.
    sample.git(work, 'fetch', '--quiet', `${sample.root}/acme/app.git`, 'feature')
    sample.git(work, 'switch', '--quiet', '--force-create', 'feature', 'FETCH_HEAD')
    sample.write(work, 'new.txt', `${new Date().toISOString()}\n`)
    sample.commit(work, 'Add a file')
    sample.git(work, 'push', '--quiet', `${sample.root}/acme/app.git`, 'feature')
    forge.headsMoved = true
  },
}
const lines = createInterface({ input: process.stdin })
lines.on('line', async line => {
  const [name, value] = line.trim().split(' ')
  const command = commands[name]
  if (!command) return console.log(`Known are ${Object.keys(commands).join(', ')}.`)
  try {
    await command(value)
    console.log('Done.')
  } catch (error) {
    console.log(`That did not work: ${error.message}`)
  }
})
let told = 0
setInterval(() => {
  for (const fault of forge.faults.slice(told))
    console.log(`A request that the forge would not understand: ${fault}`)
  told = forge.faults.length
}, 500)
for (const signal of ['SIGINT', 'SIGTERM'])
  process.on(signal, () => {
    forge.close()
    sample.remove()
    process.exit(0)
  })
