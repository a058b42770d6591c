import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { ThreadClient } from '../support/thread-client.ts'

/** Stands in for direnv, which runs a folder's file only once the person has allowed it. */
const DIRENV = `#!/bin/sh
[ "$*" = "export json" ] || exit 2
if [ -e .allowed ]; then echo '{ "ACCOUNT": "client", "TOKEN": null, "DIRENV_DIR": "-here" }'
else echo "direnv: error $PWD/.envrc is blocked." >&2; exit 1; fi
`

test('agents, scripts and automations get the variables that direnv gives terminals in their folder', async () => {
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-direnv-')))
  const [bin, home, project] = ['bin', 'home', 'home/shop'].map(name => join(folder, name))
  for (const path of [bin, project]) mkdirSync(path!, { recursive: true })
  writeFileSync(join(bin!, 'direnv'), DIRENV)
  chmodSync(join(bin!, 'direnv'), 0o755)
  writeFileSync(join(project!, '.envrc'), 'export ACCOUNT=client; unset TOKEN')
  const env = {
    HOME: home,
    SHELL: '/bin/sh',
    PATH: `${bin}:${process.env.PATH}`,
    ACCOUNT: 'own',
    TOKEN: 'own',
  }
  const backend = new BackendClient(join(folder, 'data'), env)
  try {
    const write = (name: string) => `echo "$ACCOUNT-$TOKEN" > ${name}`
    const agent = { id: 'any', name: 'Any', command: 'sh', args: ['-c', write('agent')], env: {}, icon: null }
    const settings = { customAgents: [agent] } as Partial<AppSettings> as AppSettings
    await backend.invoke('save_settings', { settings })
    const { projects } = await backend.invoke('add_project', { path: project! })
    const run = createAutomationNode('runShellCommandAction', { x: 0, y: 0 }, 'run')
    Object.assign(run.data, { command: write('automation') })
    const graph = {
      nodes: [createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'start'), run],
      edges: [{ id: 'e', source: 'start', target: 'run', sourceHandle: null }],
      viewport: null,
    }
    const automation = {
      id: 'a',
      projectId: projects[0]!.id,
      name: 'Deploy',
      enabled: true,
      graph,
      updatedAt: '',
    }
    await backend.invoke('add_automation', { automation })
    await backend.invoke('notify_automation_frontend_ready', null)
    const binding = { kind: 'customScript', name: 'Deploy', command: write('script'), cwd: project! } as const
    await backend.invoke('ensure_terminal_pane', { request: { paneId: 'p', binding } })

    const read = (name: string) => {
      const path = join(project!, name)
      return existsSync(path) ? readFileSync(path, 'utf8').trim() : ''
    }
    for (const [isAllowed, expected] of [
      [false, 'own-own'],
      [true, 'client-'],
    ] as const) {
      if (isAllowed) writeFileSync(join(project!, '.allowed'), '')
      const thread = await ThreadClient.open(backend, { cwd: project!, agentId: 'any' })
      await thread.send('Hello')
      await backend.invoke('restart_terminal_panes', { paneIds: ['p'] })
      await backend.invoke('fire_automation_trigger', {
        automationId: 'a',
        triggerNodeId: 'start',
        focus: null,
      })
      await expect.poll(() => ['agent', 'script', 'automation'].map(read)).toEqual(Array(3).fill(expected))
    }
  } finally {
    await backend.end()
    await removeFolder(folder)
  }
})
