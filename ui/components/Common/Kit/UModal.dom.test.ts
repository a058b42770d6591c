import { mount } from '@vue/test-utils'
import { defineComponent, h, nextTick, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { noteChangesInDialog } from './dialog-changes.ts'
import UModal from './UModal.ts'
import { listWordsAtRisk } from '@/store/app/words-at-risk.ts'

async function press(detail = 1): Promise<void> {
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await nextTick()
  document.body.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }))
}

test.each([
  { name: 'a text in a form', body: '<form><input value="main"></form>', closes: false },
  { name: 'a search', body: '<input value="main">', closes: true },
])('a press outside a dialog with $name closes it: $closes', async ({ body, closes }) => {
  const opens: boolean[] = []
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: { open: true, title: 'Create branch', 'onUpdate:open': (open: boolean) => opens.push(open) },
    slots: { body },
  })
  // The UI library adds its listeners a moment after opening.
  const settle = () => new Promise(resolve => setTimeout(resolve, 20)).then(nextTick)
  await settle()
  const input = document.querySelector('input')!
  input.dispatchEvent(new InputEvent('beforeinput', { bubbles: true }))
  input.value = 'hours'
  expect(listWordsAtRisk()).toEqual(closes ? [] : ['Unsaved words in “Create branch”'])
  await press()
  await settle()
  await expect.poll(() => opens).toEqual(closes ? [false] : [])

  // If the field contains its original text again, nothing can be lost, and a press outside closes the dialog. The second one of
  // the double click that has opened it doesn't.
  input.value = 'main'
  opens.length = 0
  await press(2)
  await settle()
  expect(opens).toEqual([])
  await press()
  await expect.poll(() => opens).toEqual([false])
  dialog.unmount()
})

test.each([
  ['needs an answer', { 'data-needs-answer': '' }],
  ['is being saved', { dismissible: false }],
])('a press outside doesn’t close a dialog that %s', async (_, attrs) => {
  const opens: boolean[] = []
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: {
      ...attrs,
      open: true,
      title: 'Merge?',
      'onUpdate:open': (open: boolean) => opens.push(open),
    },
  })
  await new Promise(resolve => setTimeout(resolve, 20))
  await press()
  await new Promise(resolve => setTimeout(resolve, 20))
  expect(opens).toEqual([])
  dialog.unmount()
})

test.each([
  { name: 'is confirmed', attrs: {}, discards: true, questions: 1, closes: true },
  { name: 'is not confirmed', attrs: {}, discards: false, questions: 1, closes: false },
  { name: 'loses nothing', attrs: { 'data-keeps-words': '' }, discards: false, questions: 0, closes: true },
])('Escape that $name, in a dialog with unsaved text, closes it: $closes', async row => {
  let questions = 0
  setConfirmationPresenter(() => Promise.resolve((questions++, row.discards)))
  const opens: boolean[] = []
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: { ...row.attrs, open: true, title: 'Tag', 'onUpdate:open': (open: boolean) => opens.push(open) },
    slots: { body: '<textarea></textarea>' },
  })
  await nextTick()
  const field = document.querySelector('textarea')!
  field.dispatchEvent(new InputEvent('beforeinput', { bubbles: true }))
  field.value = 'The first that counts'
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await new Promise(resolve => setTimeout(resolve))
  expect({ questions, opens }).toEqual({ questions: row.questions, opens: row.closes ? [false] : [] })
  dialog.unmount()
})

test('closing a dialog with an unsaved switch asks for confirmation', async () => {
  let questions = 0
  setConfirmationPresenter(() => Promise.resolve((questions++, false)))
  const isEdited = ref(true)
  const Switch = defineComponent(() => (noteChangesInDialog(() => isEdited.value), () => 'A switch'))
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: { open: true, title: 'Extension' },
    slots: { body: () => h(Switch) },
  })
  await nextTick()
  const escape = () =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  escape()
  isEdited.value = false
  escape()
  expect(questions).toBe(1)
  dialog.unmount()
})

test('a closed dialog gives up the focus before it has faded out', async () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  const fade = vi.fn(() => ({ finished: new Promise(() => {}) }))
  vi.stubGlobal('matchMedia', () => ({ matches: false }))
  vi.spyOn(Element.prototype, 'animate').mockImplementation(fade as never)
  const open = ref(true)
  const Page = defineComponent(
    () => () => h(UModal, { open: open.value, title: 'Tag' }, { body: () => h('input') }),
  )
  const page = mount(Page, { attachTo: document.body })
  await expect.poll(() => document.activeElement?.closest('[role="dialog"]')).toBeTruthy()
  open.value = false
  for (let tick = 0; tick < 5; tick++) await nextTick()
  expect(document.activeElement).toBe(field)
  expect(document.querySelector('[role="dialog"]')).toBe(null)
  // The closed dialog is still fading out, but can no longer be used.
  expect(document.querySelector('[inert] input')).toBeTruthy()
  page.unmount()
  field.remove()
})
