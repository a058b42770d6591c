/*
 * Checks that agents, scripts, automations and Git hooks see the environment that a new terminal
 * in the project would have at that moment. One backend runs through three rounds, and each round
 * changes the shell's start file or the chosen version and then starts all four. Each of them
 * writes its variables into a file of its own, and the test polls until all four files hold the
 * expected line.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { ThreadClient } from '../support/thread-client.ts'

/** Chooses a version by folder before each prompt, as nvm, fnm, mise and direnv do. */
const START_FILE = `export ACCOUNT=test
choose() { if [ -e .nvmrc ]; then export VERSION=$(cat .nvmrc); unset TOKEN; fi; }
PROMPT_COMMAND=choose
`

test('agents, scripts, automations and hooks get what a new terminal in their folder has now', async () => {
  // The temporary folder can be a symbolic link, as on macOS, so the test works with its real
  // path.
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-folder-')))
  const home = join(folder, 'home')
  const project = join(home, 'shop')
  mkdirSync(project, { recursive: true })
  // Terminals on macOS open login shells, and there bash reads only this file.
  writeFileSync(join(home, '.bash_profile'), '[ ! -e ~/.bashrc ] || . ~/.bashrc\n')
  // An unset variable leaves its place empty: without `VERSION` the line is `test--own`. The file
  // name is relative, so the file lands in the folder of the command.
  const write = (name: string) => `echo "$ACCOUNT-$VERSION-$TOKEN" > ${name}`
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project })
  git('init', '-q')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@orvo.test')
  writeFileSync(join(project, '.git/hooks/pre-commit'), `#!/bin/sh\n${write('hook')}\n`, { mode: 0o755 })
  // `TOKEN` comes from the backend's own environment. It has to disappear once the shell unsets
  // it, so adding the shell's variables to these would not be enough.
  const env = { HOME: home, SHELL: '/bin/bash', PATH: process.env.PATH, TOKEN: 'own' }
  const backend = new BackendClient(join(folder, 'data'), env)
  try {
    // This agent only writes its file and exits. It never answers the message, and the test
    // doesn't wait for an answer.
    const agent = { id: 'any', name: 'Any', command: 'sh', args: ['-c', write('agent')], env: {}, icon: null }
    const settings = { customAgents: [agent] } as Partial<AppSettings> as AppSettings
    await backend.invoke('save_settings', { settings })
    const { projects } = await backend.invoke('add_project', { path: project })
    await backend.invoke('trust_git_repository', { cwd: project })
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
    const binding = { kind: 'customScript', name: 'Deploy', command: write('script'), cwd: project } as const
    await backend.invoke('ensure_terminal_pane', { request: { paneId: 'p', binding } })

    const read = (name: string) => {
      const path = join(project, name)
      return existsSync(path) ? readFileSync(path, 'utf8').trim() : ''
    }
    // The first round has no `.nvmrc`, so `TOKEN` stays. In the second, `choose` sets `VERSION` to
    // 18 and unsets `TOKEN`, which gives `test-18-`. The third changes the account as well.
    for (const [account, version, expected] of [
      ['test', null, 'test--own'],
      ['test', '18', 'test-18-'],
      ['live', '20', 'live-20-'],
    ] as const) {
      writeFileSync(join(home, '.bashrc'), START_FILE.replace('test', account))
      if (version) writeFileSync(join(project, '.nvmrc'), version)
      const thread = await ThreadClient.open(backend, { cwd: project, agentId: 'any' })
      await thread.send('Hello')
      await backend.invoke('restart_terminal_panes', { paneIds: ['p'] })
      await backend.invoke('fire_automation_trigger', {
        automationId: 'a',
        triggerNodeId: 'start',
        focus: null,
      })
      // The content differs in each round, so there is something to commit and the hook runs.
      writeFileSync(join(project, 'a.txt'), `${account} ${version}`)
      git('add', 'a.txt')
      await backend.invoke('commit_git_changes', {
        cwd: project,
        message: 'Change the account',
        noVerify: false,
        autoStageAll: false,
      })
      // Files from the round before are still there, but each round expects another line, so an
      // old file can't pass.
      await expect
        .poll(() => ['agent', 'script', 'automation', 'hook'].map(read))
        .toEqual(Array(4).fill(expected))
    }
  } finally {
    // The backend keeps its data in this folder, so it has to end before the folder is removed.
    await backend.end()
    await removeFolder(folder)
  }
})
