/*
 * Runs the deletion of a running script against a fake backend, once for each possible answer, and
 * compares which commands were sent and in which order.
 */
import { expect, test, vi } from 'vitest'
import type { ConfirmationAnswer } from '../app/confirmation.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

// Replaces the toast queue, since a successful deletion also shows a toast.
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  return { useToastQueue: () => ({ toasts: ref([]), add: () => {}, remove: () => {} }) }
})

test.each<[ConfirmationAnswer, string[]]>([
  [true, ['stop_session', 'delete_project_script']],
  ['secondary', ['delete_project_script']],
  [false, []],
])(
  'a script that runs is stopped before it is deleted, if the person wants that: %s',
  async (answer, sent) => {
    const backend = new FakeBackend()
    const [project] = backend.addProject('/shop').projects
    const script = { id: 'dev', label: 'dev', command: 'sleep 9', cwd: '/shop', sourceType: 'custom' }
    Object.assign(project!, { scriptGroups: [{ id: 'own', sourceType: 'custom', scripts: [script] }] })
    const binding = { kind: 'script', scriptId: 'dev' }
    // The entry needs both a session and a way to stop it, or the script wouldn't count as
    // running.
    backend.answers.list_activity = () => [
      { key: 'script:dev', binding, sessionId: 's', stop: 'terminalSession' },
    ]
    backend.answers.stop_session = () => null
    backend.answers.delete_project_script = () => backend.setProjects([])
    const store = await backend.openPage()
    await store.init()
    const { setConfirmationPresenter } = await import('../app/confirmation.ts')
    // Declines unless the dialog offers a second choice. The first two rows would thus fail if the
    // running script weren't noticed.
    setConfirmationPresenter(async ({ secondaryLabel }) => (secondaryLabel ? answer : false))
    await store.deleteProjectScript(project!.id, 'dev')
    const commands = backend.calls.map(([command]) => command)
    expect(commands.filter(name => /stop_session|delete_project/.test(name))).toEqual(sent)
  },
)
