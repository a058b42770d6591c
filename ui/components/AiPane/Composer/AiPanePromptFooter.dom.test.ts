import { shallowMount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import AiPanePermissionModeSelect from '../Settings/AiPanePermissionModeSelect.vue'
import AiPanePromptFooter from './AiPanePromptFooter.vue'

test('the current permission mode can be chosen again, to take back what was allowed meanwhile', () => {
  const footer = shallowMount(AiPanePromptFooter, {
    props: {
      session: undefined,
      provider: 'scripted',
      model: null,
      cwd: '/shop',
      followsDefaultProvider: true,
      configOptions: [],
      attachmentsDisabled: false,
      attachmentsUnsupported: false,
      isModeToggleDisabled: false,
      modeToggleReason: null,
      triggers: [],
      mode: 'agent',
      permissionMode: 'default',
      effort: null,
      extendedContext: false,
    },
  })
  footer.getComponent(AiPanePermissionModeSelect).vm.$emit('update:modelValue', 'default')
  expect(footer.emitted('update:permissionMode')).toEqual([['default']])
})
