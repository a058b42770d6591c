import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import ConfirmationModal from './ConfirmationModal.vue'

test.each([
  { comesUnasked: false, focused: 'Cancel' },
  { comesUnasked: true, focused: 'dialog' },
])('a dangerous question that comes unasked: $comesUnasked, has the focus on: $focused', async row => {
  const { comesUnasked, focused } = row
  const props = { open: true, title: 'Trust?', confirmColor: 'error' as const, comesUnasked }
  const modal = mount(ConfirmationModal, { attachTo: document.body, props })
  const readFocus = () => {
    const element = document.activeElement
    return element?.getAttribute('role') ?? element?.textContent.trim()
  }
  await expect.poll(readFocus).toBe(focused)
  modal.unmount()
})
