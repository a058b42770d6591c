import type { AutomationNode } from '@shared/automations/records.ts'
import { shallowRef } from 'vue'

const copied = shallowRef<AutomationNode | null>(null)
export function useAutomationNodeClipboard() {
  return {
    copied,
    copyNode: (node: AutomationNode) => {
      copied.value = JSON.parse(JSON.stringify(node)) as AutomationNode
    },
  }
}
