import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { installToastQueue } from '@/platform/toast-queue.ts'
import GitUntrustedPrograms from './GitUntrustedPrograms.vue'

const programs = ['core.hookspath = .husky/_', 'core.fsmonitor = <b>watch</b>']
const invokeBackend = vi.hoisted(() => vi.fn<() => Promise<string[]>>(async () => programs))
vi.mock('@/platform/backend-bridge.ts', async load => ({ ...(await load<object>()), invokeBackend }))

test('the programs that Git would run are listed, and exactly those are trusted', async () => {
  installToastQueue(createApp({}))
  const page = mount(GitUntrustedPrograms, { props: { cwd: '/shop', settings: 'some' } })
  await flushPromises()
  expect(page.findAll('li').map(line => line.text())).toEqual(programs)
  await page.get('button').trigger('click')
  expect(invokeBackend).toHaveBeenCalledWith('trust_git_programs', { cwd: '/shop', programs })
})
