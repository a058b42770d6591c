/*
 * Covers two ways back from a permission mode: choosing the current one again must still reach the
 * footer's parent, and "Asks first" must be visible even when the agent offers no modes.
 */
import { mount, shallowMount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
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
  // The stubbed select emits the value that the footer already has, so an event filtered for real
  // changes would fail here.
  footer.getComponent(AiPanePermissionModeSelect).vm.$emit('update:modelValue', 'default')
  expect(footer.emitted('update:permissionMode')).toEqual([['default']])
})

test('for an agent without permission modes, "asks first" is shown, so that the person can take it back', () => {
  const props = { configOptions: [], mode: 'agent' as const }
  // These stubs render only their default slot, so `text()` sees what the select itself shows.
  const global = {
    stubs: { UDropdownMenu: { template: '<slot />' }, ShortcutTooltip: { template: '<slot />' } },
  }
  const textFor = (modelValue: string | null) =>
    mount(AiPanePermissionModeSelect, { props: { ...props, modelValue }, global }).text()
  expect([textFor(ASKS_FIRST), textFor(null)]).toEqual(['Asks first', ''])
})
