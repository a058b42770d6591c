import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { toRealPath } from '@system/places.ts'
import { afterEach, beforeEach } from 'vitest'
import type { BackendClient } from './backend-client.ts'
import { removeFolder } from './remove-folder.ts'
import { startAgentBackend } from './thread-client.ts'

// Each test in a file that imports this starts with an empty project and a backend that knows the scripted agent.

/** Contains the project and the backend's records. Deleted after the test. */
export let folder: string
export let project: string
export let backend: BackendClient

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-agents-'))
  // Pages know projects by the real paths that the backend gives them.
  project = join(toRealPath(folder), 'project')
  mkdirSync(project)
  backend = await startAgentBackend(join(folder, 'data'))
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})
export async function restart(signal: 'SIGTERM' | 'SIGKILL' = 'SIGKILL'): Promise<void> {
  await backend.end(signal)
  backend = await startAgentBackend(join(folder, 'data'))
}

/** Adds a scripted agent with other environment variables. Returns its id. */
async function addAgent(id: string, env: Record<string, string>): Promise<string> {
  const args = [resolve('tests/support/scripted-agent.mjs')]
  const added = {
    id,
    name: id,
    command: process.execPath,
    args,
    env: { ORVO_SCRIPTED_STEP_MS: '0', ...env },
    icon: null,
  }
  const settings = { customAgents: [added] } as Partial<AppSettings> as AppSettings
  await backend.invoke('save_settings', { settings })
  return id
}
/** Adds an agent that changes files without asking, until another permission mode is chosen. */
export const addLaxAgent = () => addAgent('lax', { ORVO_SCRIPTED_MODE: 'fullAccess' })
/** Adds an agent that takes prompts within a running turn. */
export const addSteeredAgent = () => addAgent('steered', { ORVO_SCRIPTED_STEERS: '1' })
