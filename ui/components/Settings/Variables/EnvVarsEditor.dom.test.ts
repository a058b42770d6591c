import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick, ref } from 'vue'
import EnvVarsEditor from './EnvVarsEditor.vue'

const UInput = {
  props: ['modelValue'],
  emits: ['update:modelValue', 'blur'],
  template:
    '<input :value="modelValue" @input="$emit(\'update:modelValue\', $event.target.value)" @blur="$emit(\'blur\')">',
}

test('typing a name that starts with a digit changes no other variable', async () => {
  const variables = ref<Record<string, string>>({ HOST: 'here', X: 'secret' })
  const editor = mount(
    {
      components: { EnvVarsEditor },
      setup: () => ({ variables }),
      template: '<EnvVarsEditor v-model="variables" />',
    },
    { global: { stubs: { UInput, UButton: true, SettingsIconAction: true } } },
  )
  const field = editor.findAll('input')[2]!
  for (const text of ['2', '2F', '2FA_KEY']) {
    await field.setValue(text)
    await nextTick()
  }
  expect(variables.value).toEqual({ HOST: 'here', '2FA_KEY': 'secret' })
  // If the name exists already, it isn't stored, and the field shows the earlier one again.
  await field.setValue('HOST')
  expect(variables.value).toEqual({ HOST: 'here', '2FA_KEY': 'secret' })
  await field.trigger('blur')
  expect(field.element.value).toBe('2FA_KEY')
})
