import type { Project } from '@shared/contract/workspace.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { installToastQueue } from '@/platform/toast-queue.ts'
import GitTrustQuestion from './GitTrustQuestion.vue'

const settings = ['core.sshcommand = ssh -v', 'core.fsmonitor = <b>watch</b>']
const invokeBackend = vi.hoisted(() => vi.fn<() => Promise<string[]>>(async () => settings))
vi.mock('@/platform/backend-bridge.ts', async load => ({
  ...(await load<object>()),
  hasBackend: () => true,
  invokeBackend,
}))
const refreshGitProject = vi.hoisted(() => vi.fn<(projectId: string) => Promise<void>>())
const state = { git: { readFailures: { shop: { reason: 'untrusted' } } } }
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => ({ state, refreshGitProject }) }))

test('the settings that could do harm are listed, and exactly those are trusted', async () => {
  installToastQueue(createApp({}))
  const project = { id: 'shop', name: 'Shop', path: '/shop' } as Project
  const page = mount(GitTrustQuestion, { props: { project } })
  await flushPromises()
  expect(page.findAll('li').map(line => line.text())).toEqual(settings)
  await page.get('button').trigger('click')
  expect(invokeBackend).toHaveBeenCalledWith('trust_git_settings', { cwd: '/shop', settings })
  expect(refreshGitProject).toHaveBeenCalled()
})
