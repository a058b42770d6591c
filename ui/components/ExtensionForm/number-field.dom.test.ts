import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import ExtensionFormControl from './ExtensionFormControl.vue'

test.each([
  ['2,50', 2.5],
  ['2.50', 2.5],
  ['0,0001', 0.0001],
  ['1,2,3', 1.23],
])('%s typed into a field for numbers is %s', async (typed, number) => {
  const field = { key: 'limit', label: 'Limit', type: 'number' } as const
  const wrapper = mount(ExtensionFormControl, { attachTo: document.body, props: { field, value: 7 } })
  const input = wrapper.get('input').element
  const put = (text: string) => {
    input.setRangeText(text, input.selectionStart!, input.selectionEnd!, 'end')
    return input.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
  document.execCommand = (_, __, text = '') => put(text)
  input.select()
  for (const data of typed) {
    const init = { data, inputType: 'insertText', bubbles: true, cancelable: true }
    if (input.dispatchEvent(new InputEvent('beforeinput', init))) put(data)
  }
  await wrapper.get('input').trigger('blur')
  expect(wrapper.emitted('update')?.at(-1)).toEqual([number])
  wrapper.unmount()
})
