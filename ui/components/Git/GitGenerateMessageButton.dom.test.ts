import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { installToastQueue } from '@/platform/toast-queue.ts'
import GitGenerateMessageButton from './GitGenerateMessageButton.vue'

const generateGitCommitMessage = vi.fn<(id: string, how: { signal: AbortSignal }) => Promise<string>>(
  async () => 'Round the total',
)
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({
    state: { settings: {} },
    prewarmGitCommitMessage: async () => {},
    generateGitCommitMessage,
  }),
}))
vi.mock('@/commands/shortcuts/shortcut-labels.ts', () => ({ useShortcutKbds: () => () => [] }))

function open(props: { busy?: boolean } = {}, tellPending = (_: boolean) => {}) {
  const form = mount(GitGenerateMessageButton, {
    props: {
      projectId: 'shop',
      disabled: false,
      pending: false,
      'onUpdate:pending'(pending: boolean) {
        tellPending(pending)
        void form.setProps({ pending })
      },
      ...props,
    },
    global: {
      plugins: [{ install: installToastQueue }],
      stubs: { UTooltip: { template: '<div><slot /></div>' } },
    },
  })
  return form
}

test('a second press stops the agent, and no message is inserted', async () => {
  const form = open()
  generateGitCommitMessage.mockImplementationOnce(
    (_, { signal }) =>
      new Promise((_done, fail) => signal.addEventListener('abort', () => fail(signal.reason))),
  )
  await form.get('button').trigger('click')
  await form.get('[aria-label="Stop generating"]').trigger('click')
  await flushPromises()
  expect(form.emitted('message')).toBeUndefined()
  expect(form.find('[aria-label="Generate commit message"]').exists()).toBe(true)
  generateGitCommitMessage.mockClear()
})

test('a message requested while files are being staged is generated after that, unless the form is gone', async () => {
  const tellPending = vi.fn<(pending: boolean) => void>()
  const form = open({ busy: true }, tellPending)
  await form.get('button').trigger('click')
  await flushPromises()
  expect(generateGitCommitMessage).not.toHaveBeenCalled()
  await form.setProps({ busy: false })
  await flushPromises()
  expect(form.emitted('message')).toEqual([['Round the total']])

  const left = open({ busy: true }, tellPending)
  await left.get('button').trigger('click')
  left.unmount()
  await flushPromises()
  expect(tellPending).toHaveBeenLastCalledWith(false)
  expect(generateGitCommitMessage).toHaveBeenCalledTimes(1)
})
