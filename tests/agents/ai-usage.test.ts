import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildUsageRange } from '@shared/ai-usage/usage-days.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { removeFolder } from '../support/remove-folder.ts'
import { startAgentBackend, ThreadClient } from '../support/thread-client.ts'

test('each turn counts, also the first of a new session, and a spent budget stops the next prompt', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-usage-'))
  const project = join(folder, 'project')
  mkdirSync(project)
  const backend = await startAgentBackend(join(folder, 'data'))
  await backend.invoke('add_project', { path: project })
  const work = async () => {
    const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
    await thread.send('edit NOTES.md one line')
    await thread.idle()
    return thread
  }
  await work()
  const thread = await work()
  const { byProvider } = await backend.event('ai-usage:today', today => today.byProvider[0]?.[1].turns === 2)
  expect(byProvider).toMatchObject([['scripted', { costUsd: 0.04 }]])
  const report = await backend.invoke('get_ai_usage_report', { query: buildUsageRange(1) })
  expect(report).toMatchObject({ threadCount: 2, byProject: [{ projectRoot: project }] })

  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  const aiUsageDailyBudgets = { scripted: 0.01 }
  await backend.invoke('save_settings', { settings: { ...settings, aiUsageDailyBudgets } })
  await expect(thread.send('edit NOTES.md another')).rejects.toThrow('ai-usage:budget-blocked:')
  const { providers } = await backend.invoke('get_ai_usage_limits', null)
  const limits = providers.find(({ providerId }) => providerId === 'scripted')
  expect(limits?.windows).toMatchObject([{ id: 'budget:daily', usedPercent: 400 }])
  await backend.end('SIGKILL')
  await removeFolder(folder)
})
