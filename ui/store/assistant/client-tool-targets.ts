import { type Fields, isRecord, textOf } from '@/model/ai/tool-values.ts'
import {
  type ActivityTarget,
  type ClientTool,
  CLOSING_TOOL_NAME,
  paneTargetOfToolResult,
} from '@/model/assistant/client-tool.ts'
import type { ClientToolContext } from './client-tool-context.ts'

type Tool = ClientTool<ClientToolContext>

/** Returns the record that a tool has created, as a target for links in the transcript. */
function targetOfNew(name: string, input: Fields, { created }: Fields): ActivityTarget | null {
  if (!isRecord(created)) return null
  const { id, number } = created
  if (name === 'create_automation' && typeof id === 'string') return { kind: 'automation', automationId: id }
  const projectId = textOf(input.project_id)
  if (name !== 'create_task' || !projectId || typeof number !== 'number') return null
  return { kind: 'task', projectId, number }
}

function withTargets({ activityTargets, handler, name, ...tool }: Tool): Tool {
  const declared = (input: Fields, context: ClientToolContext) => {
    try {
      return activityTargets?.(input, context) ?? []
    } catch {
      return []
    }
  }
  return {
    ...tool,
    name,
    activityTargets,
    async handler(input, context) {
      const log = context.runner.settingsLog
      const before = log.value[0]?.id
      const output = await handler(input, context)
      if (!isRecord(output) || 'targets' in output) return output
      const created = targetOfNew(name, input, output)
      let targets = created ? [created] : declared(input, context)
      const pane = paneTargetOfToolResult(output)
      if (pane && !name.startsWith('create_')) targets = [pane]
      else if (output.opened || output.created) targets = targets.filter(({ kind }) => kind !== 'workspace')
      const change = log.value[0]
      if (change && change.id !== before && change.source === 'appAi')
        targets = targets.map(target =>
          target.kind === 'settings'
            ? { ...target, changeId: String(change.id), changeAt: change.at }
            : target,
        )
      targets = targets.filter(
        target =>
          !(target.kind === 'pane' && CLOSING_TOOL_NAME.test(name)) &&
          !(target.kind === 'workspace' && !target.tabId),
      )
      return targets.length ? { ...output, targets } : output
    },
  }
}

/** Adds the affected items to the tools' results. The transcript shows them as links, and can undo some changes. */
export const wrapClientTools = (tools: readonly Tool[]): Tool[] => tools.map(withTargets)
