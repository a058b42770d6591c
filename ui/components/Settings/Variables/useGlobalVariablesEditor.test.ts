import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { state } from '@/store/app/state.ts'
import { useGlobalVariablesEditor } from './useGlobalVariablesEditor.ts'

test('a value that is no JSON yet is still there after a look at another page', () => {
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
