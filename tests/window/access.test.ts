import { expect, test } from 'vitest'
import { button, choose, faults, fillRecords, look, page } from '../support/access.ts'

test('the first start is accessible', async () => {
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await button('Resume setup').click()
  const setup = page.getByRole('region', { name: 'Orvo setup' })
  for (const step of ['Set up Orvo', 'Add 1 project', 'Continue', 'Finish', 'Open shop']) {
    const next = setup.getByRole('button', { name: step })
    await next.waitFor()
    await look(`set-up: ${step}`)
    await next.click()
  }
  await page.getByRole('status', { name: 'Getting started' }).waitFor()
  await look('the first workspace')
  expect(faults).toEqual({})
})

test('all panes are accessible in light, dark and high contrast themes', async () => {
  for (const dashboard of await fillRecords()) {
    await choose(dashboard)
    await page.waitForTimeout(1500)
    await look(dashboard)
  }
  expect(faults).toEqual({})
}, 400_000)
