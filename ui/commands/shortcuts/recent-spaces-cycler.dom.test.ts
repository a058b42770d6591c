import { expect, it } from 'vitest'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

it('cycles through the spaces while the key is held, wherever the focus moves', async () => {
  const backend = new FakeBackend()
  for (const path of ['/shop', '/garden']) backend.addProject(path)
  const store = await backend.openPage()
  await store.init()
  const { useRecentSpacesCycler } = await import('./recent-spaces-cycler.ts')
  const { cycle, state } = useRecentSpacesCycler()
  const release = (key = 'Control', ctrlKey = false) =>
    window.dispatchEvent(new KeyboardEvent('keyup', { key, ctrlKey }))

  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  cycle(1)
  field.blur()
  release('`', true)
  expect(state.cycling).toBe(true)
  release()
  expect(store.activeSpace.value).toBe('id:/shop')

  // With sticky keys, Control is released before the other key, and its effect ends with that one.
  cycle(1)
  release('`')
  expect(store.activeSpace.value).toBeNull()
  cycle(1)
  release('`')
  expect(store.activeSpace.value).toBe('id:/shop')

  cycle(1)
  window.dispatchEvent(new FocusEvent('blur'))
  release()
  expect(store.activeSpace.value).toBe('id:/shop')
})
