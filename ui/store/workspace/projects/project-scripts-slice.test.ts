/*
 * Runs script deletion and saving against a page opened on a fake backend. Each test replaces
 * single entries of `backend.answers`, calls the store as the interface would, and judges the
 * outcome by the recorded commands and the state.
 */
import { expect, test, vi } from 'vitest'
import type { ConfirmationAnswer } from '../../app/confirmation.ts'
import { FakeBackend } from '../../app/fake-adapter.ts'

// Vitest moves mocks above the imports, so `ref` has to be loaded inside the factory.
vi.mock('@/platform/toast-queue.ts', async () => {
  const { ref } = await import('vue')
  return { useToastQueue: () => ({ toasts: ref([]), add: () => {}, remove: () => {} }) }
})

// Each row gives the answer in the dialog and the commands expected for it, in order: the session
// is stopped before the script is deleted.
test.each<[ConfirmationAnswer, string[]]>([
  [true, ['stop_session', 'delete_project_script']],
  ['secondary', ['delete_project_script']],
  [false, []],
])('asks whether to stop a running script before deleting it: %s', async (answer, sent) => {
  const backend = new FakeBackend()
  const [project] = backend.addProject('/shop').projects
  const script = { id: 'dev', label: 'dev', command: 'sleep 9', cwd: '/shop', sourceType: 'custom' }
  Object.assign(project!, { scriptGroups: [{ id: 'own', sourceType: 'custom', scripts: [script] }] })
  const binding = { kind: 'script', scriptId: 'dev' }
  backend.answers.list_activity = () => [
    { key: 'script:dev', binding, sessionId: 's', stop: 'terminalSession' },
  ]
  backend.answers.list_pane_statuses = () => [
    { key: 'script:dev', source: 'terminal', displayStatus: 'running', detail: null, updatedAt: '' },
  ]
  backend.answers.stop_session = () => null
  backend.answers.delete_project_script = () => backend.setProjects([])
  const store = await backend.openPage()
  await store.init()
  const { setConfirmationPresenter } = await import('../../app/confirmation.ts')
  // A dialog without a secondary label is refused, so the first two rows also fail if the script
  // isn't recognised as running.
  setConfirmationPresenter(async ({ secondaryLabel }) => (secondaryLabel ? answer : false))
  await store.deleteProjectScript(project!.id, 'dev')
  const commands = backend.calls.map(([command]) => command)
  expect(commands.filter(name => /stop_session|delete_project/.test(name))).toEqual(sent)
})

test('two quick clicks save one script, and a dialog opened meanwhile for another stays as it is', async () => {
  const backend = new FakeBackend()
  const data = backend.addProject('/shop')
  const { id } = data.projects[0]!
  const store = await backend.openPage()
  await store.init()
  store.createProjectScript(id)
  Object.assign(store.state.customScriptDraft, { name: ' dev ', command: 'run' })
  backend.answers.upsert_project_script = () => data
  // The reply is held back, so the second click and the new dialog both fall into the first save.
  const release = backend.hold('upsert_project_script')
  const saved = [store.confirmProjectScript(), store.confirmProjectScript()]
  // This is the same project and again a new script, but the target is another object, which is
  // what the save compares.
  store.createProjectScript(id)
  store.state.customScriptDraft.name = 'next'
  release()
  await Promise.all(saved)
  expect(backend.countCalls('upsert_project_script')).toBe(1)
  expect(store.state.customScriptModalOpen).toBe(true)
  expect(store.state.customScriptDraft.name).toBe('next')
})
