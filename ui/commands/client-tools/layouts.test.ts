import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { expect, test } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import type { ClientToolContext } from '@/store/assistant/client-tool-context.ts'
import { dashboardTools } from './layouts.ts'

test('a dashboard that is saved under another name stays, and the tab becomes a new one', async () => {
  const backend = new FakeBackend()
  const runner = await backend.openPage()
  await runner.init()
  const root = createBoundLeaf({ kind: 'script', scriptId: 'dev' })
  const daily = { id: 'd', name: 'Daily', icon: 'sun', attachedProjectId: null, activeEnvByProject: {}, root }
  runner.state.data.dashboards = [daily]
  Object.assign(runner.state.tabs[0]!, { root, dashboardId: 'd' })
  const sent: unknown[] = []
  backend.answers.upsert_dashboard = request => {
    sent.push(request)
    return { change: { revision: 1 }, dashboard: daily } as never
  }
  const context = { runner } as unknown as ClientToolContext
  for (const name of ['Release', 'Daily']) await dashboardTools.save_dashboard.handler({ name }, context)
  expect(sent).toMatchObject([
    { dashboardId: null, name: 'Release' },
    { dashboardId: 'd', name: 'Daily' },
  ])
})
