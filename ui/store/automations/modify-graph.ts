import { restoreHiddenTexts } from '@shared/automations/hidden-texts.ts'
import type { AutomationGraph } from '@shared/automations/records.ts'
import type { CommandResult } from '@shared/contract/index.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AutomationIssue } from '@/model/automations/issues.ts'
import { validateAutomationGraph } from '@/model/automations/validate-graph.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { runEphemeralAiRequest } from '../ai/prompts/one-shot-requests.ts'
import { state } from '../app/state.ts'

export const findGraphIssues = (graph: AutomationGraph): AutomationIssue[] =>
  validateAutomationGraph(graph, {
    projects: state.data.projects,
    globalVariables: state.settings.globalVariables,
    sizes: state.settings.tasks.sizes,
    statuses: state.tasks.statuses,
  })

/**
 * Has an agent change an automation's graph as the prompt says. On failure, resolves with null, and `state.error` has the error.
 */
export async function modifyAutomationGraphWithAi(request: {
  automationId: string
  graph: AutomationGraph
  prompt: string
  allowRename: boolean
}): Promise<CommandResult<'normalize_automation_graph_modification_reply'>> {
  const { allowRename, automationId, graph, prompt } = request
  const automation = state.data.automations.find(({ id }) => id === automationId)
  const cwd = state.data.projects.find(({ id }) => id === automation?.projectId)?.path
  if (!automation || !cwd) return null
  const currentName = automation.name
  try {
    const prepared = await invokeBackend('prepare_automation_graph_modification', {
      request: { graph, currentName, cwd, prompt, allowRename, diagnostics: findGraphIssues(graph) },
    })
    if (!prepared) return null
    const raw = await runEphemeralAiRequest(prepared)
    const modification = await invokeBackend('normalize_automation_graph_modification_reply', {
      raw,
      allowRename,
      currentName,
    })
    if (modification) return { ...modification, graph: restoreHiddenTexts(modification.graph, graph) }
    state.error = 'AI reply was not valid JSON for an automation graph.'
    return null
  } catch (error) {
    console.error('[automation-modify] generation failed:', error)
    state.error = `Automation graph modification failed: ${toErrorMessage(error)}`
    return null
  }
}
