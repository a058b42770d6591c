import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import SettingsGlobalVariableAddRow from './SettingsGlobalVariableAddRow.vue'

const UInput = {
  props: ['modelValue'],
  emits: ['update:modelValue'],
  template: '<input :value="modelValue" @input="$emit(\'update:modelValue\', $event.target.value)">',
}

test('a variable counts when the keyboard leaves its row, not on the way to its value or to another window', async () => {
  const create = vi.fn(() => null)
  const row = mount(SettingsGlobalVariableAddRow, {
    attachTo: document.body,
    props: { create },
    global: { stubs: { UInput } },
  })
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const [name, value] = row.findAll('input')
  await name!.setValue('API_URL')
  await name!.trigger('focusout', { relatedTarget: value!.element })
  await value!.setValue('http://shop')
  hasFocus.mockReturnValue(false)
  await value!.trigger('focusout')
  expect(create).not.toHaveBeenCalled()

  hasFocus.mockReturnValue(true)
  await value!.trigger('focusout')
  expect(create.mock.calls).toEqual([['API_URL', 'http://shop']])
  // Nothing is left to be taken a second time.
  await value!.trigger('focusout')
  expect(create).toHaveBeenCalledOnce()

  // Tab leads on to the next one, and out of an empty row.
  const leaves = () =>
    value!.element.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true }),
    )
  await name!.setValue('TOKEN')
  expect([leaves(), leaves()]).toEqual([false, true])
  row.unmount()
})
