/*
 * Mounts a real modal with an `autofocus` button, which would be the likely one to get the focus.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import UModal from './Kit/UModal.ts'
import { unaskedDialog } from './unasked-dialog.ts'

test('a dialog that opens by itself takes the focus, but doesn’t focus a button', async () => {
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: { open: true, title: 'Remote control', content: unaskedDialog },
    slots: { footer: '<button autofocus>Allow</button>' },
  })
  // Gives late focus changes time to happen, so that the poll doesn't pass too early.
  await new Promise(resolve => setTimeout(resolve, 20))
  await expect.poll(() => document.activeElement?.getAttribute('role')).toBe('dialog')
  dialog.unmount()
})
