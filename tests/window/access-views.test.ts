import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  button,
  choose,
  faults,
  fillRecords,
  invoke,
  look,
  lookThrough,
  page,
  type Views,
} from '../support/access.ts'

const DIALOG = '[role="dialog"][data-state="open"]'

test('lists, dialogs and settings are accessible in light, dark and high contrast themes', async () => {
  await fillRecords()
  const explorer = '[data-window-part="explorer"]'
  const panels: Views = {}
  for (const panel of await page.locator(explorer).getByRole('tab').all())
    panels[`explorer: ${await panel.getAttribute('aria-label')}`] = async () => {
      await panel.click()
      await page.waitForTimeout(300)
    }
  await lookThrough(panels, explorer)
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill('new')
  await page.getByRole('option').first().waitFor()
  await look('palette', DIALOG)
  await page.keyboard.press('Escape')
  for (const command of [
    'Add project…',
    'Add script…',
    'Apply template…',
    'Capture annotated screenshot',
    'Clone repository…',
    'Kill process on port...',
    'Open branch picker',
    'Open overview map',
  ]) {
    await choose(command)
    await page.locator(DIALOG).last().waitFor()
    await look(command, DIALOG)
    await page.keyboard.press('Escape')
    await page.locator(DIALOG).waitFor({ state: 'detached' })
  }
  for (const name of [/^Inbox/, /^AI usage/, /^Disk space/, /^Orvo AI/, 'Hello']) {
    await button(name).click()
    await page.waitForTimeout(500)
    await look(String(name))
    await page.keyboard.press('Escape')
  }

  await page.keyboard.press('Control+,')
  const entries = page.getByRole('dialog', { name: 'Settings' }).locator('nav button')
  await entries.first().waitFor()
  const pages: Views = {}
  for (const entry of await entries.all())
    pages[`settings: ${await entry.textContent()}`] = () => entry.click()
  await lookThrough(pages, '[role="dialog"]')
  expect(faults).toEqual({})
}, 400_000)

test('the phone layout is accessible', async () => {
  await fillRecords()
  const settings = await invoke<object>('get_settings')
  await invoke('save_settings', { settings: { ...settings, mobilePreview: true } })
  await page.reload()
  // The introduction covers the page.
  await page.locator('nav[aria-label="Mobile navigation"]').waitFor()
  await page.waitForTimeout(1000)
  await look('phone: first look')
  await page.keyboard.press('Escape')
  const tabs = page.getByRole('navigation', { name: 'Mobile navigation' }).getByRole('button')
  await tabs.first().waitFor()
  // With touch emulation the browser never confirms a click.
  const tap = async (entry: Locator) => {
    await entry.dispatchEvent('click')
    await page.waitForTimeout(300)
  }
  const places: Views = {}
  for (const tab of await tabs.all()) places[`phone: ${await tab.textContent()}`] = () => tap(tab)
  await lookThrough(places)
  const more: Views = {}
  for (const entry of await page.getByRole('navigation', { name: 'More' }).getByRole('button').all())
    more[`phone: ${await entry.textContent()}`] = async () => {
      if (!(await entry.isVisible())) await page.evaluate(() => history.back())
      await entry.waitFor()
      await tap(entry)
    }
  await lookThrough(more)
  expect(faults).toEqual({})
})
