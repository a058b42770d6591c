/*
 * Tests file drops on the Markdown field, from the placeholder to the finished link, including
 * failed uploads, undo, deleted placeholders and unmounting. The fake backend keeps each upload
 * pending in `uploads` until the test answers it, so the order of uploads and typing is under the
 * test's control. `text` lives outside the mounted field and plays the part of the parent's model.
 */
import { mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, effectScope, h, nextTick, ref } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

/**
 * An `Error` as the answer rejects the upload, and anything else resolves it.
 */
const uploads: { name: string; answer: (result: { markdown: string } | Error) => void }[] = []
const backend = new FakeBackend()
Object.assign(backend.answers, {
  upload_forge_attachment: ({ name }: { name: string }) =>
    new Promise((resolve, reject) =>
      uploads.push({ name, answer: result => (result instanceof Error ? reject(result) : resolve(result)) }),
    ),
})
await backend.openPage()
const toasts: string[] = []
// `vi.doMock` is not hoisted and affects only later imports, so the modules below are imported
// dynamically after it.
vi.doMock('@/platform/backend-bridge.ts', async original => ({
  ...(await original<object>()),
  useToastQueue: () => ({ add: ({ title }: { title: string }) => toasts.push(title) }),
}))
const context = await import('../view-context.ts')
const { useFieldHistory } = await import('@/components/Common/Keyboard/useFieldHistory.ts')
const { default: PullRequestMarkdownTextarea } = await import('./PullRequestMarkdownTextarea.vue')

const text = ref('')
const canUpload = ref(true)
function open() {
  const Field = defineComponent(() => {
    context.providePullRequestMarkdownCwd(() => '/code/shop')
    context.providePullRequestForgeCapabilities({
      snapshot: { support: {}, links: {} },
      // Read at call time, so a test can switch uploads off through `canUpload`.
      can: () => canUpload.value,
    })
    return () =>
      h(PullRequestMarkdownTextarea, {
        modelValue: text.value,
        'onUpdate:modelValue': (value: string) => (text.value = value),
      })
  })
  const view = mount(Field, { attachTo: document.body })
  return {
    view,
    drop: async (...files: File[]) => {
      const event = new Event('drop', { bubbles: true, cancelable: true })
      // A plain event has no `dataTransfer`, so one with the fields of a file drop is attached.
      Object.assign(event, { dataTransfer: { files, items: [], types: ['Files'] } })
      view.find('textarea').element.dispatchEvent(event)
      await nextTick()
    },
  }
}
/**
 * Overrides the reported size, so a file of 2 ** 27 bytes (128 MiB) can be tested without
 * allocating it.
 */
const file = (name: string, size = 1) => Object.defineProperty(new File(['x'], name), 'size', { value: size })
beforeEach(() => {
  text.value = 'See'
  canUpload.value = true
  // Emptied in place, because the backend answer and the toast mock hold on to these same arrays.
  uploads.splice(0)
  toasts.splice(0)
})

test('files are uploaded one after another while the person keeps typing', async () => {
  const { drop, view } = open()
  // The middle file is refused for its size, and the other two get their placeholders in the order
  // of the drop.
  await drop(file('a.png'), file('huge.mov', 2 ** 27), file('b.png'))
  expect(toasts).toEqual(['Could not upload huge.mov'])
  // The field that received the files gets the focus.
  expect(document.activeElement).toBe(view.find('textarea').element)
  expect(text.value).toMatch(/^See\n!\[Uploading a\.png…\]\(#uploading-\d+\)\n!\[Uploading b\.png…\]/)
  text.value += 'and so on'
  // Only one upload is pending here although two files wait. The second begins after the first is
  // answered.
  await expect.poll(() => uploads).toHaveLength(1)
  uploads[0]!.answer({ markdown: '![a](/a)' })
  await expect.poll(() => uploads).toHaveLength(2)
  uploads[1]!.answer(new Error('too tired'))
  await expect.poll(() => toasts).toHaveLength(2)
  // The failed file's placeholder disappears with its line, and the words typed during the upload
  // stay.
  expect(text.value).toBe('See\n![a](/a)\nand so on')
})

test('text replaced by a file is restored if the upload fails, or with Ctrl+Z', async () => {
  // Stands in for the browser's editing command. It replaces the selection and sends an input
  // event, so that the model is updated as it is by typing.
  document.execCommand = (_, __, by = '') => {
    const field = document.activeElement as HTMLTextAreaElement
    field.setRangeText(by, field.selectionStart, field.selectionEnd, 'end')
    return field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
  const scope = effectScope()
  // The history runs outside a component here, so it gets a scope of its own that the test stops
  // at the end.
  scope.run(useFieldHistory)
  text.value = 'See my words'
  const { drop, view } = open()
  const { element } = view.find('textarea')
  const press = async (key: string) => {
    const init = { key, code: `Key${key.toUpperCase()}`, ctrlKey: true, bubbles: true, cancelable: true }
    element.dispatchEvent(new KeyboardEvent('keydown', init))
    await nextTick()
  }
  // Characters 4 to 12 of the text are "my words", which the placeholder then replaces.
  element.setSelectionRange(4, 12)
  await drop(file('a.png'))
  await expect.poll(() => uploads).toHaveLength(1)
  uploads[0]!.answer(new Error('too tired'))
  // The replaced words come back on a line of their own, where the placeholder stood.
  await expect.poll(() => text.value).toBe('See \nmy words\n')
  await nextTick()
  await drop(file('b.png'))
  await expect.poll(() => uploads).toHaveLength(2)
  uploads[1]!.answer({ markdown: '![b](/b)' })
  await expect.poll(() => text.value).toContain('![b](/b)')
  await nextTick()
  await press('z')
  // One undo goes back to the text before the second drop and does not stop at the placeholder.
  expect(text.value).toBe('See \nmy words\n')
  await press('y')
  // Redo brings back the finished link.
  expect(text.value).toContain('![b](/b)')
  scope.stop()
})

test('a file is dropped if its placeholder was deleted or its field is gone', async () => {
  const { drop, view } = open()
  await drop(file('a.png'), file('b.png'))
  await expect.poll(() => uploads).toHaveLength(1)
  // This removes both placeholders. The first upload is already running, so its answer is ignored,
  // while b.png is never uploaded and c.png comes next.
  text.value = 'Sent'
  await nextTick()
  uploads[0]!.answer({ markdown: '![a](/a)' })
  await drop(file('c.png'))
  await expect.poll(() => uploads.map(({ name }) => name)).toEqual(['a.png', 'c.png'])
  view.unmount()
  uploads[1]!.answer({ markdown: '![c](/c)' })
  await nextTick()
  // The link for c.png is not inserted after unmounting, and its placeholder does not remain in
  // the text.
  expect(text.value.trim()).toBe('Sent')
})

test('dropping a file shows a message if the forge accepts no files', async () => {
  canUpload.value = false
  await open().drop(file('a.png'))
  expect([text.value, toasts]).toEqual(['See', ['GitHub does not accept file uploads from the app']])
})
