import App from '@nuxt/ui/components/App.vue'
import Button from '@nuxt/ui/components/Button.vue'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import { routeLocationKey } from 'vue-router'

test('a button without a link renders as a button, and can be pressed unless it is disabled', () => {
  const press = vi.fn()
  const make = (props: object) =>
    mount(App, {
      props: { toaster: null },
      global: { provide: { [routeLocationKey as symbol]: {} } },
      slots: { default: () => h(Button, { label: 'Save', title: 'Keeps it', ...props, onClick: press }) },
    }).get('button, a').element as HTMLButtonElement
  const button = make({ type: 'submit', 'aria-label': 'Save all' })
  expect([button.type, button.title]).toEqual(['submit', 'Keeps it'])
  expect(button.getAttributeNames().toSorted()).toEqual(['aria-label', 'class', 'data-slot', 'title', 'type'])
  button.click()
  make({ disabled: true }).click()
  expect(press).toHaveBeenCalledOnce()
  expect(make({ href: 'https://example.org' }).tagName).toBe('A')
})
