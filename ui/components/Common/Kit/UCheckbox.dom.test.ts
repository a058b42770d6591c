import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import UCheckbox from './UCheckbox.vue'

test('a checkbox is animated after a person toggled it or another one, not when data arrives', async () => {
  const wrapper = mount(UCheckbox, { props: { modelValue: false } })
  const other = mount(UCheckbox, { props: { modelValue: false } })
  const moves = (of: typeof wrapper) => of.get('button').attributes('data-checkbox-motion') === ''

  await other.setProps({ modelValue: true })
  expect(moves(other)).toBe(false)
  await wrapper.get('button').trigger('click')
  expect(wrapper.emitted('update:modelValue')).toEqual([[true]])
  expect(moves(wrapper)).toBe(true)
  await other.setProps({ modelValue: 'indeterminate' })
  expect(moves(other)).toBe(true)
  expect(other.find('[data-checkbox-mark=dash]').exists()).toBe(true)
  wrapper.unmount()
  other.unmount()
})
