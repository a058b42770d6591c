import { expect, it } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

it('cycles through the spaces while the key is held, wherever the focus moves', async () => {
  const backend = new FakeBackend()
  for (const path of ['/shop', '/garden']) backend.addProject(path)
  const store = await backend.openPage()
  await store.init()
  const { useRecentSpacesCycler } = await import('./recent-spaces-cycler.ts')
  const { cycle, state } = useRecentSpacesCycler()
  const release = () => window.dispatchEvent(new KeyboardEvent('keyup', { key: 'Control' }))

  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  cycle(1)
  field.blur()
  expect(state.cycling).toBe(true)
  release()
  expect(store.activeSpace.value).toBe('id:/shop')

  cycle(1)
  window.dispatchEvent(new FocusEvent('blur'))
  release()
  expect(store.activeSpace.value).toBe('id:/shop')
})
