import { createAutomationNode } from '@shared/automations/new-automation.ts'
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useExpressionIssues } from './useExpressionIssues.ts'

const answers: Record<string, (message: string | null) => void> = {}
vi.mock('@/store/automations/judge-expression.ts', () => ({
  judgeExpression: (source: string) => new Promise(resolve => (answers[source] = resolve)),
}))

test('an invalid expression is reported until it is corrected, whatever late answers say', async () => {
  const branch = (conditionLeft: string) => {
    const node = createAutomationNode('branchAction', { x: 0, y: 0 }, 'a')
    return { ...node, data: { ...node.data, conditionOp: 'eq', conditionLeft } }
  }
  const nodes = ref([branch('{{ name }} {{ lint.exists( }}')])
  const scope = effectScope()
  const issues = scope.run(() => useExpressionIssues(() => nodes.value))!
  answers['lint.exists(']!('Unexpected end')
  await expect
    .poll(() => issues.value)
    .toMatchObject([{ nodeId: 'a', field: 'conditionLeft', message: 'Unexpected end' }])
  nodes.value = [branch('{{ lint.exists(x }}')]
  await nextTick()
  nodes.value = [branch('{{ lint.size() > 0 }}')]
  await nextTick()
  answers['lint.size() > 0']!(null)
  answers['lint.exists(x']!('Unexpected end')
  await new Promise(setImmediate)
  expect(issues.value).toEqual([])
  scope.stop()
})
