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

/** Adds an agent that changes files without asking, until another permission mode is chosen. Returns its id. */
export async function addLaxAgent(): Promise<string> {
  const lax = {
    id: 'lax',
    name: 'Lax',
    command: process.execPath,
    args: [resolve('tests/support/scripted-agent.mjs')],
    env: { ORVO_SCRIPTED_MODE: 'fullAccess' },
    icon: null,
  }
  const settings = { customAgents: [lax] } as Partial<AppSettings> as AppSettings
  await backend.invoke('save_settings', { settings })
  return lax.id
}
