/*
 * Checks that clicking the dialog's autofocused button, which Enter would press, puts the file
 * back only if `losesNothing` is true.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import type { UnclearFile } from '@shared/ai/session-records.ts'
import { askAboutFiles } from '@/store/ai/sessions/undo-dialog.ts'
import UndoQuestionModal from './UndoQuestionModal.vue'

test.each([true, false])('Enter puts a file back if nothing is lost by that: %s', async losesNothing => {
  const file: UnclearFile = {
    path: '/app/a.ts',
    kind: 'modified',
    additions: 1,
    deletions: 0,
    oldText: 'a\n',
    newText: 'a\nb\n',
    toolCallIds: [],
    seen: 'digest',
    isChangedSince: false,
    losesNothing,
  }
  // Still pending here; awaiting it before the click would hang the test.
  const answer = askAboutFiles({ cwd: '/app', threadId: 't', turnId: 'turn', files: [file] })
  const dialog = mount(UndoQuestionModal, {
    attachTo: document.body,
    global: { stubs: { AiPaneFileChangeItem: true } },
  })
  await flushPromises()
  document.querySelector<HTMLButtonElement>('[data-autofocus]')!.click()
  expect(await answer).toEqual([{ path: file.path, seen: file.seen, putsBack: losesNothing }])
  // The dialog is attached to the shared body, so it must go before the next case searches for its
  // button.
  dialog.unmount()
})
