import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { state } from '@/store/app/state.ts'
import { useGlobalVariablesEditor } from './useGlobalVariablesEditor.ts'

test('invalid JSON is kept when the page is closed and opened again', () => {
  const variable = { id: 'v', name: 'token', description: '', value: 'old' }
  state.settingsDraft.globalVariables = [variable]
  const page = effectScope()
  page.run(() => useGlobalVariablesEditor().updateVariableJson(variable, '{ "token": "ab'))
  page.stop()
  const { jsonDrafts, jsonErrors } = effectScope().run(useGlobalVariablesEditor)!
  expect(jsonDrafts.value.v).toBe('{ "token": "ab')
  expect(jsonErrors.value.v).toBeTruthy()
  expect(state.settingsDraft.globalVariables[0]!.value).toBe('old')
})
