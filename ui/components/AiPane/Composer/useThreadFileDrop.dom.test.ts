/*
 * Runs the composer's file drop and the thread's listeners together, with made-up drag events on a
 * paragraph inside the thread element. A dragover must highlight the prompt in just those cases in
 * which the drop that follows adds the file, and the drop must end the highlight either way.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useComposerFileDrop } from './useComposerFileDrop.ts'
import { useThreadFileDrop } from './useThreadFileDrop.ts'

vi.mock('@/store/ai/prompts/attachment-files.ts', () => ({
  fileToAttachment: async ({ name }: File) => ({ name }),
}))

test.each([
  ['a file', ['Files'], false, ['main.ts']],
  ['a file that another field takes', ['Files'], true, []],
  ['a picture of the thread itself', ['text/html', 'Files'], false, []],
])('%s that is dropped on the conversation', async (_, types, isTaken, expected) => {
  const waiting: string[] = []
  const thread = document.createElement('div')
  const place = thread.appendChild(document.createElement('p'))
  // Plays a field that handles its own drops. Its listener sits on the target and so runs before
  // the bubbling one of the thread, which then finds defaultPrevented set.
  if (isTaken) for (const type of ['dragover', 'drop']) place.addEventListener(type, e => e.preventDefault())
  const scope = effectScope()
  const fileDrop = scope.run(() => {
    const made = useComposerFileDrop({
      isDisabled: () => false,
      isUnsupported: () => false,
      target: () => added => void waiting.push(...added.map(({ name }) => name)),
      insertContext: () => {},
    })
    useThreadFileDrop(
      () => thread,
      made,
      () => {},
    )
    return made
  })!
  function drag(type: string): void {
    // Without cancelable, preventDefault would have no effect and defaultPrevented would stay
    // false.
    const event = new Event(type, { bubbles: true, cancelable: true })
    place.dispatchEvent(Object.assign(event, { dataTransfer: { types, files: [new File([], 'main.ts')] } }))
  }
  drag('dragover')
  expect(fileDrop.isDropHovering.value).toBe(expected.length > 0)
  drag('drop')
  // The drop listener doesn't wait for addFiles, so the names can arrive after the dispatch has
  // returned.
  await expect.poll(() => waiting).toEqual(expected)
  expect(fileDrop.isDropHovering.value).toBe(false)
  scope.stop()
})
