import { expect, test } from 'vitest'
import { FakeBackend } from '../../app/fake-adapter.ts'

test('fetches an image once per revision, and only if it is shown', async () => {
  const backend = new FakeBackend()
  let revision = '1'
  const auto = { choice: { kind: 'auto' }, tileBackground: 'auto' }
  backend.answers.list_project_logos = () => [
    { projectId: 'a', ...auto, current: { revision, source: 'logo.png' } },
    { projectId: 'b', ...auto, current: { revision: '1', source: 'logo.png' }, choice: { kind: 'monogram' } },
  ]
  backend.answers.read_project_logo = () => ({ revision, mimeType: 'image/png', dataBase64: revision })
  await (await backend.openPage()).init()
  const { useProjectLogoStore } = await import('./useProjectLogoStore.ts')
  const { srcFor } = useProjectLogoStore()

  await expect.poll(() => srcFor('a')).toBe('data:image/png;base64,1')
  expect(srcFor('b')).toBeUndefined()
  expect(backend.countCalls('read_project_logo')).toBe(1)
  revision = '2'
  backend.emit('project-logo:changed', null)
  await expect.poll(() => srcFor('a')).toBe('data:image/png;base64,2')
  expect(backend.countCalls('read_project_logo')).toBe(2)
})
