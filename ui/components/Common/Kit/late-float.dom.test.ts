import App from '@nuxt/ui/components/App.vue'
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { type Component, defineComponent, h, shallowRef } from 'vue'
import { routeLocationKey } from 'vue-router'
import LateContextMenu from './LateContextMenu.ts'
import UDropdownMenu from './UDropdownMenu.ts'

const menus = () => [...document.querySelectorAll('[role="menu"]')].map(menu => menu.textContent)
const show = (part: () => ReturnType<typeof h>) =>
  mount(
    defineComponent(() => () => h(App, { toaster: null }, part)),
    { attachTo: document.body, global: { provide: { [routeLocationKey as symbol]: {} } } },
  )
const withMenu = (menu: Component, label: string, rest: object = {}) =>
  h(menu, { items: [{ label }], modal: false, ...rest }, () => h('button', label))

test('a menu is created by the first press of its button, whose ARIA attributes follow it', async () => {
  const isDisabled = shallowRef(true)
  const page = show(() => withMenu(UDropdownMenu, 'Rename', { disabled: isDisabled.value }))
  const { element } = page.get('button')
  expect(element.disabled).toBe(true)
  expect(element.getAttribute('aria-expanded')).toBe('false')

  isDisabled.value = false
  await expect.poll(() => element.disabled).toBe(false)
  element.click()
  await expect.poll(menus).toEqual(['Rename'])
  expect(page.get('button').element).toBe(element)
  expect(element.getAttribute('aria-expanded')).toBe('true')
  page.unmount()
})

test('a menu is also created when its parent opens it', async () => {
  const isOpen = shallowRef(false)
  const page = show(() => withMenu(UDropdownMenu, 'Branch', { open: isOpen.value }))
  expect(menus()).toEqual([])
  isOpen.value = true
  await expect.poll(menus).toEqual(['Branch'])
  page.unmount()
})

test('a right click opens the innermost menu alone', async () => {
  const inner = () => withMenu(LateContextMenu, 'Row')
  const page = show(() =>
    h(LateContextMenu, { items: [{ label: 'List' }], modal: false }, () => h('div', [inner()])),
  )
  page.get('button').element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  await expect.poll(menus).toEqual(['Row'])
  page.unmount()
})

test('an unmounted button that is still fading out creates no menu', async () => {
  const page = show(() => withMenu(UDropdownMenu, 'Rename'))
  const { element } = page.get('button')
  page.unmount()
  element.dispatchEvent(new MouseEvent('pointermove', { bubbles: true }))
  await new Promise(resolve => setTimeout(resolve))
  expect(menus()).toEqual([])
})
