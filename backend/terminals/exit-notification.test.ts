import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { ScriptNotificationRules } from '@shared/settings/notification-settings.ts'
import { expect, test } from 'vitest'
import { resolveExitNotification } from './exit-notification.ts'
import type { TerminalBinding } from './resolve-command.ts'

const rules = (success: boolean, failure: boolean): ScriptNotificationRules => {
  const rule = { success, failure }
  return { script: rule, customScript: rule, shell: rule }
}
const project = (id: string, path: string, scriptId: string) =>
  ({ id, path, scriptGroups: [{ scripts: [{ id: scriptId }] }] }) as unknown as Project
const projects = [
  project('shop', '/shop', 'dev'),
  project('api', '/shop/api', 'serve'),
  project('off', '/off', 'x'),
]
const settings = {
  notifications: {
    defaults: rules(false, true),
    projectOverrides: {
      api: { enabled: true, rules: rules(true, false) },
      off: { enabled: false, rules: rules(true, false) },
    },
  },
} as unknown as AppSettings

const script = (scriptId: string) => ({ kind: 'script', scriptId }) as TerminalBinding
const custom = (cwd: string) => ({ kind: 'customScript', command: 'make', cwd }) as TerminalBinding
const shell = (projectId: string) => ({ kind: 'shell', projectId, cwd: '/' }) as TerminalBinding

test.each<[string, TerminalBinding, number | null, boolean, string | null, Partial<AppSettings>?]>([
  ['without settings, every exit is notified', script('dev'), 0, false, 'Script finished', {}],
  ['the default rules apply to success', script('dev'), 0, false, null],
  ['and to failure', script('dev'), 3, false, 'Script exited with code 3'],
  ['a killed script has no code', script('dev'), null, false, 'Script failed'],
  ['a project has its own rules', script('serve'), 0, false, 'Script finished'],
  ['also for commands in its folder', custom('/shop/api/src'), 1, false, null],
  ['but not in a folder next to it', custom('/shop/apis'), 1, false, 'Script exited with code 1'],
  ['disabled project rules are ignored', shell('off'), 2, true, 'Command exited with code 2'],
  ['a shell reports the end of its commands', shell('api'), 0, true, 'Command finished'],
  ['but not its own end', shell('api'), 0, false, null],
])('%s', (_, binding, code, commandExit, body, own = settings) => {
  const exit = { code, success: code === 0, commandExit }
  const told = resolveExitNotification(own, projects, { binding, title: 'Dev' }, exit)
  expect(told).toEqual(body && { title: 'Dev', body })
})
