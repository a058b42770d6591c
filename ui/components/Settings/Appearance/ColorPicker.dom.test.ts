/*
 * Mounts the colour picker and types into its field step by step, recording the field's text and
 * the model value after each. The popover is replaced by a stub that renders its content directly,
 * so the field exists without opening it.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import ColorPicker from './ColorPicker.vue'

test('the colour stays until the field contains another valid one or is empty', async () => {
  const picker = mount(ColorPicker, {
    props: {
      label: 'Running',
      defaultColor: '#F2852B',
      modelValue: '#38BDF8',
      'onUpdate:modelValue': (modelValue: string | null): void => void picker.setProps({ modelValue }),
    },
    global: { stubs: { Popover: { template: '<div><slot name="content" /></div>' } } },
  })
  const field = picker.get('input')
  const shown: unknown[] = []
  // "#12a" is a valid short form and becomes #1122AA. The fourth digit makes the text invalid
  // again, so that colour stays until the field is emptied, which gives null.
  for (const typed of ['#', '#1', '#12', '#12a', '#12ab', '#', '']) {
    await field.setValue(typed)
    shown.push([field.element.value, picker.props('modelValue')])
  }
  expect(shown).toEqual([
    ['#', '#38BDF8'],
    ['#1', '#38BDF8'],
    ['#12', '#38BDF8'],
    ['#12A', '#1122AA'],
    ['#12AB', '#1122AA'],
    ['#', '#1122AA'],
    ['', null],
  ])
  picker.unmount()
})
