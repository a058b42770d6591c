import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import SettingsGlobalVariableAddRow from './SettingsGlobalVariableAddRow.vue'

const UInput = {
  props: ['modelValue'],
  emits: ['update:modelValue'],
  template: '<input :value="modelValue" @input="$emit(\'update:modelValue\', $event.target.value)">',
}

test('a variable is added when the focus leaves its row, not when it moves to the value or another window', async () => {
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
  // The row is empty again, so nothing more is added when the focus leaves it.
  await value!.trigger('focusout')
  expect(create).toHaveBeenCalledOnce()

  // Tab adds the variable and returns to the name field; in an empty row it leaves the table.
  const leaves = () =>
    value!.element.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true }),
    )
  await name!.setValue('TOKEN')
  expect([leaves(), leaves()]).toEqual([false, true])
  row.unmount()
})
