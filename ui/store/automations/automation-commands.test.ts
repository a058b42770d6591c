import { newAutomation } from '@shared/automations/new-automation.ts'
import type { Automation } from '@shared/automations/records.ts'
import { beforeEach, expect, it } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

let backend: FakeBackend
let store: Velmora
let stored: Automation
const shown = () => store.state.data.automations.map(({ enabled, name }) => [name, enabled])
beforeEach(async () => {
  backend = new FakeBackend()
  backend.addProject('/shop')
  stored = newAutomation('id:/shop', 'Nightly')
  backend.stored.data.automations = [stored]
  store = await backend.openPage()
  await store.init()
})

it('shows a change at once, and takes it back when it couldn’t be kept', async () => {
  let refuse = (_error: Error) => {}
  backend.answers.set_automation_enabled = () => new Promise((_, reject) => (refuse = reject))
  const ended = store.setAutomationEnabled(stored.id, false)
  expect(shown()).toEqual([['Nightly', false]])
  await new Promise(done => setTimeout(done))
  refuse(new Error('The disk is full.'))
  await ended
  expect(shown()).toEqual([['Nightly', true]])
  expect(store.state.error).toBe('The disk is full.')
})
