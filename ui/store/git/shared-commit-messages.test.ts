import { expect, test } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

test('commit message drafts are shared between windows, and parallel edits are joined', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const shop = 'id:/shop'
  const shared = backend.commitMessages
  shared[shop] = 'Round'
  const { init, state } = await backend.openPage()
  await init()
  const drafts = state.git.commitMessageDrafts
  expect(drafts[shop]).toBe('Round')
  drafts[shop] = 'Round prices'
  await expect.poll(() => shared[shop]).toBe('Round prices')
  const write = (text: string) => {
    shared[shop] = text
    backend.emit('git:commit-message-draft', { key: shop, text })
  }
  write('Round prices to cents')
  expect(drafts[shop]).toBe('Round prices to cents')

  // The page and the backend's draft change while there is no connection. Both changes must survive.
  backend.report('stopped')
  drafts[shop] = 'Round all prices'
  shared[shop] = 'Round prices to ten cents'
  backend.report('ready', 2)
  await expect.poll(() => shared[shop]).toBe('Round prices to ten cents\n\nRound all prices')

  // The other window commits and so empties the draft. Meanwhile the next message is begun here.
  shared[shop] = ''
  drafts[shop] = 'Sort the till'
  await expect.poll(() => shared[shop]).toBe('Sort the till')
  write('')
  expect(drafts).toEqual({})
})
