/*
 * Mounts empty dialogs that use `useKeptWords`, to follow a text through storing, restoring and
 * deletion.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, nextTick, type Ref, ref } from 'vue'
import { expect, test } from 'vitest'
import { outlivesWindow } from '@/model/workspace/pane-drafts.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import { useKeptWords } from './useKeptWords.ts'

function open(sha: string): { message: Ref<string>; close: () => void } {
  const message = ref('WIP')
  const dialog = mount(defineComponent(() => (useKeptWords(() => ['tag', sha], { message }), () => null)))
  return { message, close: () => dialog.unmount() }
}

test('a dialog’s text is kept only if the window closes with it, and for the same subject', async () => {
  // This dialog is never closed, as if the application had been killed.
  open('a').message.value = 'The first that counts'
  // A watcher stores the draft, and it runs only after the current code.
  await nextTick()
  expect(outlivesWindow(useSharedDrafts().get('', ['dialog', 'tag', 'a'])!)).toBe(true)
  expect(open('b').message.value).toBe('WIP')
  const second = open('a')
  expect(second.message.value).toBe('The first that counts')
  // Unmounting deletes the draft, so the next dialog about 'a' starts with its proposed text
  // again, although the first one is still mounted.
  second.close()
  expect(open('a').message.value).toBe('WIP')
})
