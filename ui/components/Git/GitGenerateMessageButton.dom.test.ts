import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { installToastQueue } from '@/platform/toast-queue.ts'
import GitGenerateMessageButton from './GitGenerateMessageButton.vue'

const generateGitCommitMessage = vi.fn<() => Promise<string>>(async () => 'Round the total')
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({
    state: { settings: {} },
    prewarmGitCommitMessage: async () => {},
    generateGitCommitMessage,
  }),
}))
vi.mock('@/commands/shortcuts/shortcut-labels.ts', () => ({ useShortcutKbds: () => () => [] }))

test('a message requested while files are being staged is generated after that, unless the form is gone', async () => {
  const tellPending = vi.fn<(pending: boolean) => void>()
  const open = () =>
    mount(GitGenerateMessageButton, {
      props: {
        projectId: 'shop',
        disabled: false,
        busy: true,
        pending: false,
        'onUpdate:pending': tellPending,
      },
      global: {
        plugins: [{ install: installToastQueue }],
        stubs: { UTooltip: { template: '<div><slot /></div>' } },
      },
    })
  const form = open()
  await form.get('button').trigger('click')
  await flushPromises()
  expect(generateGitCommitMessage).not.toHaveBeenCalled()
  await form.setProps({ busy: false })
  await flushPromises()
  expect(form.emitted('message')).toEqual([['Round the total']])

  const left = open()
  await left.get('button').trigger('click')
  left.unmount()
  await flushPromises()
  expect(tellPending).toHaveBeenLastCalledWith(false)
  expect(generateGitCommitMessage).toHaveBeenCalledTimes(1)
})
