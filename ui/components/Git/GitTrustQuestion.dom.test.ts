import type { Project } from '@shared/contract/workspace.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { announcements } from '@/platform/announcer.ts'
import { installToastQueue } from '@/platform/toast-queue.ts'
import GitTrustQuestion from './GitTrustQuestion.vue'

const invokeBackend = vi.hoisted(() => vi.fn<() => Promise<null>>(async () => null))
vi.mock('@/platform/backend-bridge.ts', async load => ({
  ...(await load<object>()),
  hasBackend: () => true,
  invokeBackend,
}))

test('one question names all projects that wait, and one button trusts them all and lets the work go on', async () => {
  const pane = document.createElement('div')
  pane.dataset.paneId = 'p'
  document.body.append(pane)
  installToastQueue(createApp({}))
  const placeOf = (name: string) => ({ project: { name } as Project, cwd: `/${name}` })
  const goOn = vi.fn()
  const page = mount(GitTrustQuestion, {
    attachTo: pane,
    props: { places: ['shop', 'api'].map(placeOf), goOn },
  })
  expect(page.get('h2').text()).toBe('Do you trust the repositories of shop and api?')
  expect(announcements.value.map(({ text }) => text)).toEqual([
    'Do you trust the repositories of shop and api? Git, agents and scripts may then run whatever the files there say, with your rights.',
  ])
  await page.get('button').trigger('click')
  await flushPromises()
  for (const cwd of ['/shop', '/api'])
    expect(invokeBackend).toHaveBeenCalledWith('trust_git_repository', { cwd })
  expect(goOn).toHaveBeenCalledOnce()
})
