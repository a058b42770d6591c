/*
 * Types text character by character into a mounted number field and compares the last `update` it
 * has emitted after the blur. Each character passes through keydown, beforeinput and input events.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import ExtensionFormControl from './ExtensionFormControl.vue'

afterEach(() => vi.restoreAllMocks())

test.each([
  ['de', '2,50', 2.5],
  ['de', '2.50', 2.5],
  ['de', '0,0001', 0.0001],
  ['de', '1,2,3', 1.23],
  ['en', '2.50', 2.5],
  ['en', '1,500', 1500],
  // Typed with the number pad of a German keyboard.
  ['en', '2⁏50', 2.5],
])(
  'on a system with the language %s, %s typed into a number field is %s',
  async (language, typed, number) => {
    // Each number formats to this text, so the decimal separator comes from the test case and not
    // from the machine's language.
    vi.spyOn(Number.prototype, 'toLocaleString').mockReturnValue(language === 'de' ? '0,5' : '0.5')
    const field = { key: 'limit', label: 'Limit', type: 'number' } as const
    const wrapper = mount(ExtensionFormControl, { attachTo: document.body, props: { field, value: 7 } })
    const input = wrapper.get('input').element
    const put = (text: string) => {
      input.setRangeText(text, input.selectionStart!, input.selectionEnd!, 'end')
      return input.dispatchEvent(new InputEvent('input', { bubbles: true }))
    }
    document.execCommand = (_, __, text = '') => put(text)
    // With all text selected, the first character put in replaces it.
    input.select()
    for (const data of typed) {
      const key = { key: ',', code: data === '⁏' ? 'NumpadDecimal' : '', bubbles: true, cancelable: true }
      // `dispatchEvent` returns false if the field cancels the key. Then nothing is put in here,
      // and a text that the field inserts through `execCommand` takes its place.
      if (!input.dispatchEvent(new KeyboardEvent('keydown', key))) continue
      const init = { data, inputType: 'insertText', bubbles: true, cancelable: true }
      if (input.dispatchEvent(new InputEvent('beforeinput', init))) put(data)
    }
    await wrapper.get('input').trigger('blur')
    expect(wrapper.emitted('update')?.at(-1)).toEqual([number])
    wrapper.unmount()
  },
)
