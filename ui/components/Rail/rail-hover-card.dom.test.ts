/*
 * Mounts a hover card beside another button. Checks that its content enters the document only on
 * hover, and directly after its trigger, so the Tab key reaches it before the next button.
 */
import App from '@nuxt/ui/components/App.vue'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import RailHoverCard from './RailHoverCard.vue'

// The real function reads the settings from the app's store, which this test doesn't set up.
vi.mock('./useRailSide.ts', () => ({ useRailSide: () => ({ railPopoverSide: 'right' }) }))

test('a hover card is mounted when its button is hovered, and follows it in the tab order', async () => {
  const page = mount(
    () =>
      h(App, { toaster: null }, () => [
        h(
          RailHoverCard,
          { label: 'Threads' },
          { default: () => h('button', 'AI'), content: () => h('button', 'Open') },
        ),
        h('button', 'Search'),
      ]),
    { attachTo: document.body },
  )
  const buttons = () => [...document.querySelectorAll('button')].map(button => button.textContent)
  expect(buttons()).toEqual(['AI', 'Search'])
  const trigger = document.querySelector('button')!.parentElement!
  const point = (type: string) =>
    trigger.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'mouse', movementX: 1 }))
  point('pointerenter')
  point('pointermove')
  await expect.poll(buttons).toEqual(['AI', 'Open', 'Search'])
  // The page is attached to the document's body, so its buttons would otherwise remain there.
  page.unmount()
})
