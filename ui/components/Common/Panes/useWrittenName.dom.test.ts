/*
 * Tests renaming in place with a real input field: an unedited name gives null, and a half-written
 * one returns in a newly mounted component.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { useWrittenName, type WrittenName } from './useWrittenName.ts'

function show(label: () => string): WrittenName & { edit: () => Promise<void>; field: HTMLInputElement } {
  const isEditing = ref(false)
  let name!: WrittenName
  const Pane = defineComponent(() => {
    name = useWrittenName(['pane', 'a'], () => isEditing.value, label)
    return () => null
  })
  mount(Pane)
  // The field must be in the document to take the focus.
  const field = document.body.appendChild(document.createElement('input'))
  const edit = async () => {
    isEditing.value = true
    await nextTick()
    // Copies the draft by hand, as no template binds it to the field.
    field.value = name.draft.value
    name.selectName(field)
    await nextTick()
  }
  return { ...name, edit, field }
}

test('a half-written name is restored after a crash, and an unedited one isn’t saved', async () => {
  const label = ref('shop')
  const first = show(() => label.value)
  await first.edit()
  expect(first.field.selectionStart).toBe(0)
  label.value = 'shop 2'
  await nextTick()
  expect(first.takeName()).toBeNull()

  // The kept text is filed under the label at the start of editing, so the second edit must start
  // from 'shop' too.
  label.value = 'shop'
  first.draft.value = 'Api sh'
  await nextTick()
  const second = show(() => label.value)
  await second.edit()
  expect(second.field.value).toBe('Api sh')
  // The restored text differs from the label, so it isn't selected and the cursor stays at its
  // end, 6.
  expect(second.field.selectionStart).toBe(6)
  expect(second.takeName()).toBe('Api sh')
})
