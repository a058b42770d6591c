import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import type { UnclearFile } from '@shared/ai/session-records.ts'
import { askAboutFiles } from '@/store/ai/sessions/undo-dialog.ts'
import UndoQuestionModal from './UndoQuestionModal.vue'

test.each<[string, Partial<UnclearFile>, boolean]>([
  ['has lines of others between the agent’s', { toolCallIds: ['1'] }, false],
  ['is new, and not reported', { kind: 'created', isUnreported: true }, false],
  ['was deleted', { kind: 'deleted' }, true],
  ['was deleted, and written again since', { kind: 'deleted', isChangedSince: true }, false],
  ['was only renamed', { oldPath: '/app/old.ts', additions: 0 }, true],
  ['was renamed and changed', { oldPath: '/app/old.ts' }, false],
])('Enter on the question of an undo: a file that %s goes back: %s', async (_, given, putsBack) => {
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
    ...given,
  }
  const answer = askAboutFiles({ cwd: '/app', threadId: 't', turnId: 'turn', files: [file] })
  const dialog = mount(UndoQuestionModal, {
    attachTo: document.body,
    global: { stubs: { AiPaneFileChangeItem: true } },
  })
  await flushPromises()
  document.querySelector<HTMLButtonElement>('[data-autofocus]')!.click()
  expect(await answer).toEqual([{ path: file.path, seen: file.seen, putsBack }])
  dialog.unmount()
})
