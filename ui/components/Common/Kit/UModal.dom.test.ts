import { mount } from '@vue/test-utils'
import { defineComponent, h, nextTick, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { noteChangesInDialog } from './dialog-changes.ts'
import UModal from './UModal.ts'
import { listWordsAtRisk } from '@/store/app/words-at-risk.ts'

test.each([
  { name: 'words in a form', body: '<form><input value="main"></form>', closes: false },
  { name: 'a search', body: '<input value="main">', closes: true },
])('a press beside a dialog with $name: closes $closes', async ({ body, closes }) => {
  const opens: boolean[] = []
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: { open: true, title: 'Create branch', 'onUpdate:open': (open: boolean) => opens.push(open) },
    slots: { body },
  })
  // The kit listens a moment after it opened.
  const settle = () => new Promise(resolve => setTimeout(resolve, 20)).then(nextTick)
  const press = () => document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await settle()
  const input = document.querySelector('input')!
  input.dispatchEvent(new InputEvent('beforeinput', { bubbles: true }))
  input.value = 'hours'
  expect(listWordsAtRisk()).toEqual(closes ? [] : ['Create branch'])
  press()
  await settle()
  expect(opens).toEqual(closes ? [false] : [])

  // Back as it was, nothing can be lost.
  input.value = 'main'
  opens.length = 0
  press()
  await settle()
  expect(opens).toEqual([false])
  dialog.unmount()
})

test('a press beside a question that needs an answer is none', async () => {
  const opens: boolean[] = []
  const dialog = mount(UModal, {
    attachTo: document.body,
    attrs: {
      open: true,
      title: 'Merge?',
      'data-needs-answer': '',
      'onUpdate:open': (open: boolean) => opens.push(open),
    },
  })
  await new Promise(resolve => setTimeout(resolve, 20))
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  await new Promise(resolve => setTimeout(resolve, 20))
  expect(opens).toEqual([])
  dialog.unmount()
})

test.each([
  { name: 'is meant', attrs: {}, discards: true, questions: 1, closes: true },
  { name: 'was a slip', attrs: {}, discards: false, questions: 1, closes: false },
  { name: 'loses nothing', attrs: { 'data-keeps-words': '' }, discards: false, questions: 0, closes: true },
])('Escape that $name, with words in the dialog: closes $closes', async row => {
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

test('a switch that is still to be saved is lost to no slip either', async () => {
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

test('a dialog is gone for the keyboard when it closes, and not only once it has faded out', async () => {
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
  await new Promise(resolve => setTimeout(resolve, 20))
  expect(document.activeElement?.closest('[role="dialog"]')).toBeTruthy()
  open.value = false
  for (let tick = 0; tick < 5; tick++) await nextTick()
  expect(document.activeElement).toBe(field)
  expect(document.querySelector('[role="dialog"]')).toBe(null)
  // Its picture still stands.
  expect(document.querySelector('[inert] input')).toBeTruthy()
  page.unmount()
  field.remove()
})
