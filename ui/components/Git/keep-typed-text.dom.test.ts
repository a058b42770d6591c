/*
 * Mounts a bare textarea bound to a draft, takes a capture, writes a message and types at the
 * resulting selection. The two cases differ only in whether the field gets its focus before or
 * after the capture.
 */
import { expect, test } from 'vitest'
import { createApp, defineComponent, h, nextTick, ref } from 'vue'
import { installToastQueue } from '@/platform/toast-queue.ts'
import { keepTypedText } from './keep-typed-text.ts'

test.each([
  ['focuses the field meanwhile', true, 'Mine'],
  ['focuses it before and stays there', false, 'WrittenMine'],
])('a person who %s can type on after the message was generated', async (_, goesLater, expected) => {
  const message = ref('')
  let capture!: ReturnType<typeof keepTypedText>
  const page = document.body.appendChild(document.createElement('div'))
  const app = createApp(
    defineComponent(() => {
      capture = keepTypedText(message)
      return () => h('textarea', { value: message.value })
    }),
  )
  app.use({ install: installToastQueue }).mount(page)
  const field = page.querySelector('textarea')!
  if (!goesLater) field.focus()
  const put = capture()
  field.focus()
  put('Written')
  // Selecting waits for the textarea to show the message, because selectIn leaves a field with any
  // other value alone.
  await nextTick()
  await nextTick()
  field.setRangeText('Mine', field.selectionStart, field.selectionEnd, 'end')
  expect(field.value).toBe(expected)
  app.unmount()
})
