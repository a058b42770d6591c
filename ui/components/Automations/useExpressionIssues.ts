import type { AutomationNode } from '@shared/automations/records.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import type { AutomationIssue } from '@/model/automations/issues.ts'
import { listNodeExpressions } from '@/model/automations/variable-references.ts'
import { judgeExpression } from '@/store/automations/judge-expression.ts'

export function useExpressionIssues(nodes: () => readonly AutomationNode[]): ComputedRef<AutomationIssue[]> {
  const wrong = shallowRef<ReadonlyMap<string, string>>(new Map())
  const written = computed(() => nodes().flatMap(listNodeExpressions))
  watch(
    () => [...new Set(written.value.map(({ source }) => source))].join('\0'),
    async (joined, _, onCleanup) => {
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      const sources = joined ? joined.split('\0') : []
      const messages = await Promise.all(sources.map(judgeExpression))
      if (!isCurrent) return
      wrong.value = new Map(sources.flatMap((source, at) => (messages[at] ? [[source, messages[at]]] : [])))
    },
    { immediate: true },
  )
  return computed(() =>
    written.value.flatMap(({ field, nodeId, source }) => {
      const message = wrong.value.get(source)
      if (!message) return []
      return [{ nodeId, severity: 'error' as const, code: 'invalidExpression' as const, message, field }]
    }),
  )
}
