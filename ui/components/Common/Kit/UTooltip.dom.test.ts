import App from '@nuxt/ui/components/App.vue'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h, nextTick } from 'vue'
import UTooltip from './UTooltip.ts'

const shown = () => document.querySelector('[role="tooltip"]')?.textContent

test('a button gets its tooltip on hover or focus, and stays the same element', async () => {
  const openMenu = vi.fn()
  const tip = { text: 'Settings', 'delay-duration': 0, 'data-test': 'passed on', onClick: openMenu }
  const button = () => h('button', { 'aria-label': 'Open' })
  const Page = defineComponent(() => () => h(App, { toaster: null }, () => h(UTooltip, tip, button)))
  const page = mount(Page, { attachTo: document.body })
  const { element } = page.get('button')
  expect(element.outerHTML).toContain('data-test="passed on"')

  // A press also moves the focus to the button. That must show no tooltip.
  element.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch' }))
  await nextTick()
  await nextTick()
  element.focus()
  await nextTick()
  expect(shown()).toBeUndefined()
  element.blur()

  element.dispatchEvent(new PointerEvent('pointermove', { pointerType: 'mouse' }))
  await expect.poll(shown).toBe('Settings')
  expect(page.get('button').element).toBe(element)
  expect(element.getAttribute('aria-describedby')).toBe(document.querySelector('[role="tooltip"]')!.id)
  element.click()
  expect(openMenu).toHaveBeenCalledOnce()
  await expect.poll(shown).toBeUndefined()

  document.dispatchEvent(new PointerEvent('pointerup'))
  await new Promise(resolve => setTimeout(resolve, 10))
  // The tooltip appears if the focus comes by keyboard, but not if a closing dialog returns it.
  const before = document.body.appendChild(document.createElement('button'))
  for (const [from, seen] of [
    [before, 'Settings'],
    [null, undefined],
  ] as const) {
    element.dispatchEvent(new FocusEvent('focus', { relatedTarget: from }))
    await new Promise(resolve => setTimeout(resolve, 50))
    await expect.poll(shown).toBe(seen)
    element.dispatchEvent(new FocusEvent('blur'))
    await expect.poll(shown).toBeUndefined()
  }
  before.remove()
  page.unmount()
})
