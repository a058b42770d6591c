import { expect, test } from 'vitest'
import { FakeBackend } from './fake-adapter.ts'

test('a link to a project opens its space, and one to a project that is gone changes nothing', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  const { handleAppLinkUrl } = await import('../open-link.ts')
  backend.setProjects([{ id: 'shop', name: 'Shop', path: '/shop', scriptGroups: [] }])
  await store.refreshFromBackend()
  expect(await handleAppLinkUrl('orvo://project/shop')).toBe(true)
  expect(store.activeSpace.value).toBe('shop')
  expect(await handleAppLinkUrl('orvo://project/gone')).toBe(true)
  expect(store.activeSpace.value).toBe('shop')
  expect(await handleAppLinkUrl('orvo://project/shop/')).toBe(false)
})
