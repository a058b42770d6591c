// `npm run try-agents`: tests real agents with simulated models. Needs the network once, to install the agents.
import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from './build.mjs'
import { installPackages } from './install.mjs'
import { giveUp, root, toolFile } from './root.mjs'

const AGENTS = [
  'opencode-ai@1.19.5',
  '@google/gemini-cli@0.61.0',
  '@agentclientprotocol/codex-acp@2.13.0',
  '@agentclientprotocol/claude-agent-acp@0.117.1',
]
/**
 * The name is fixed, so a later run installs into the same folder and finds the packages of the
 * earlier one there.
 */
const folder = join(tmpdir(), 'orvo-try-agents')

await installPackages()
await build()
mkdirSync(folder, { recursive: true })
const isWindows = process.platform === 'win32'
/**
 * On Windows npm is a `.cmd` script, which Node.js can start only through a shell.
 */
const npm = spawnSync(
  isWindows ? 'npm.cmd' : 'npm',
  ['install', '--prefix', folder, '--no-audit', '--no-fund', ...AGENTS],
  { stdio: 'inherit', shell: isWindows },
)
if (npm.status !== 0) giveUp('The agents could not be installed.')
const run = spawnSync(process.execPath, [toolFile('vitest'), 'run', '--project', 'app'], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, ORVO_TRY_AGENTS: folder },
})
// `status` is null if a signal ended the tests or they didn't start, and that has to count as a
// failure too.
process.exit(run.status ?? 1)
