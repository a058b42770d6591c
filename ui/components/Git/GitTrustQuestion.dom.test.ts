import type { Project } from '@shared/contract/workspace.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { installToastQueue } from '@/platform/toast-queue.ts'
import { handleGitWorktreeChanged } from '@/store/git/worktree-watch.ts'
import GitTrustQuestion from './GitTrustQuestion.vue'

let settings = ['core.sshcommand = ssh -v', 'core.fsmonitor = <b>watch</b>']
const invokeBackend = vi.hoisted(() => vi.fn<() => Promise<string[]>>())
vi.mock('@/platform/backend-bridge.ts', async load => ({
  ...(await load<object>()),
  hasBackend: () => true,
  invokeBackend,
}))
const refreshGitProject = vi.hoisted(() => vi.fn<(projectId: string) => Promise<void>>())
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => ({ refreshGitProject }) }))

test('the settings that could do harm are listed as they are now, and exactly those are trusted', async () => {
  installToastQueue(createApp({}))
  invokeBackend.mockImplementation(async () => settings)
  const project = { id: 'shop', name: 'Shop', path: '/shop' } as Project
  const page = mount(GitTrustQuestion, { props: { project, cwd: '/shop' } })
  const listed = () => page.findAll('li').map(line => line.text())
  await flushPromises()
  expect(listed()).toEqual(settings)

  settings = settings.slice(1)
  refreshGitProject.mockClear()
  handleGitWorktreeChanged({ cwd: '/shop', refsChanged: true })
  await flushPromises()
  expect(listed()).toEqual(settings)
  expect(refreshGitProject).toHaveBeenCalledOnce()
  await page.get('button').trigger('click')
  expect(invokeBackend).toHaveBeenCalledWith('trust_git_settings', { cwd: '/shop', settings })
})
