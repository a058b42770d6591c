/*
 * Lets an agent create, change, switch, run and delete automations, and store values for them.
 * Where a tool has `describeConfirmation`, that runs first and returns a question for the person,
 * or null if none is needed; then the handler does the work. Time passes between the two, so
 * handlers look up the automation again and compare its `updatedAt` with the one in the question.
 * Graphs are read from an open editor if there is one, and go back through it, so that unsaved
 * edits count. Errors are worded for the agent, and tell it what to call next.
 */
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import { normalizeAutomationGraph } from '@shared/automations/normalize.ts'
import { restoreHiddenTexts } from '@shared/automations/hidden-texts.ts'
import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import { type Fields, formatToolValue, isRecord, textOf } from '@/model/ai/tool-values.ts'
import type { AppAiContext } from '@/model/assistant/app-ai-contexts.ts'
import {
  describeSteps,
  isSameGraph,
  reasonToAsk,
  runsUnattended,
} from '@/model/assistant/automation-consent.ts'
import { confirmationDetails, withTechnicalInput } from '@/model/assistant/client-tool.ts'
import { selectedOrSoleManualTrigger } from '@/model/automations/automation-menu.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { findGraphIssues, modifyAutomationGraphWithAi } from '@/store/automations/modify-graph.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { targetActiveTab, explorerPanel, findProject, requireText } from './shared.ts'
import { placementOf } from './tabs.ts'

/**
 * An open editor for changing an automation, through which its unsaved graph can be read and
 * replaced.
 */
type Editor = Extract<AppAiContext, { kind: 'automationModify' }>
/** If an agent's change to an automation has errors, it may correct them this many times. */
const MAX_FIXES = 3

/**
 * For calls that came without a question because none was needed then, while one is needed now.
 */
const CHANGED =
  "The automation changed since it was checked and now needs the user's confirmation; try again."
const STALE =
  'The automation changed since you read it; call get_automation again and redo the change on its current graph.'

/**
 * Looks in the present state at each call, so calling it again after a wait gives the automation
 * as it is by then.
 */
function findAutomation({ state }: Velmora, input: Fields): Automation {
  const id = requireText(input, 'automation_id')
  const automation = state.data.automations.find(known => known.id === id)
  if (!automation) throw new Error(`Unknown automation: ${id}. Call list_automations first.`)
  return automation
}
/** Returns the open editors of the automation. If `context_id` names one, returns only that one. */
function findEditors({ appAiPrompt }: ClientToolContext, input: Fields, automationId: string): Editor[] {
  const contextId = textOf(input.context_id)
  const named = contextId ? appAiPrompt.resolveContext(contextId) : null
  // A `context_id` that can't be resolved, perhaps because its editor was closed, is treated as if
  // none was given.
  if (!named)
    return appAiPrompt
      .listContexts()
      .filter(context => context.kind === 'automationModify')
      .filter(context => context.automationId === automationId)
  if (named.kind === 'automationModify' && named.automationId === automationId) return [named]
  // A context of something else is an error. Falling back to other editors would hide that the
  // agent has mixed up two automations.
  throw new Error(`Context ${contextId} does not target automation ${automationId}.`)
}
/** Returns the automation's graph as the open editor shows it, which may not be saved yet. */
function currentGraph(
  context: ClientToolContext,
  input: Fields,
  automationId: string,
): { editors: Editor[]; graph: AutomationGraph } {
  // If several editors show the automation, the graph of the first one counts, though `applyGraph`
  // writes to all that were found.
  const editors = findEditors(context, input, automationId)
  return { editors, graph: editors[0]?.getGraph() ?? findAutomation(context.runner, input).graph }
}
/** Puts the changed graph into the open editors, which save it and can undo it. Without an open editor, saves it directly. */
async function applyGraph(
  runner: Velmora,
  editors: readonly Editor[],
  automationId: string,
  graph: AutomationGraph,
): Promise<void> {
  // One after another: if an editor refuses the graph, the error ends the loop, and later editors
  // keep theirs.
  for (const editor of editors) await editor.applyGraph(graph)
  if (!editors.length) await runner.updateAutomationGraph(automationId, graph)
}

/**
 * Gives the text by which a question names a script: its label, and in brackets its own content or
 * else its command. An unknown id gives no text.
 */
const nameOfScript = (runner: Velmora) => (id: string) => {
  const script = runner.getScriptById(id)
  return script && `${script.label} (${script.scriptContent ?? script.command})`
}
/**
 * Builds the question for the person. Its `precondition` comes back to the handler with the
 * consent, which is how `checkVersion` knows the version that the person has seen.
 */
function ask(
  runner: Velmora,
  input: Fields,
  automation: Automation,
  question: { title: string; summary: string; graph?: AutomationGraph; triggerNodeId?: string },
): ClientToolConfirmation {
  const { graph, summary, title, triggerNodeId } = question
  const project = runner.getProjectById(automation.projectId)
  // Without a graph this is undefined, and without a matching node it is an empty list. Both are
  // passed on as undefined below, so the steps aren't described from an empty start.
  const trigger = graph?.nodes.filter(({ id }) => id === triggerNodeId)
  return withTechnicalInput(
    {
      title,
      summary,
      details: confirmationDetails(
        project && { label: 'Project', value: project.name },
        ...(graph ? describeSteps(graph, nameOfScript(runner), trigger?.length ? trigger : undefined) : []),
      ),
      precondition: { expectedUpdatedAt: automation.updatedAt, ...(triggerNodeId && { triggerNodeId }) },
    },
    input,
  )
}
/** Throws if the automation has changed since the agent has read it or the person has confirmed the change. */
function checkVersion({ confirmation }: ClientToolContext, input: Fields, { updatedAt }: Automation): void {
  // The two versions are checked separately, and one that is missing isn't checked. An agent that
  // read version A is refused at version B, even if the person has agreed to B.
  const agreed = confirmation?.precondition?.expectedUpdatedAt
  const read = textOf(input.expected_updated_at)
  if ((read && read !== updatedAt) || (agreed && agreed !== updatedAt)) throw new Error(STALE)
}

/**
 * Turns the agent's input into a graph, and reports what got lost on the way. If it sends nodes
 * `a` and `b` and only `a` is kept, `droppedNodeIds` is `['b']`.
 */
function readGraph(
  input: Fields,
  known: AutomationGraph,
): {
  graph: AutomationGraph
  droppedNodeIds: string[]
  droppedEdgeIds: string[]
} {
  const given = input.graph
  if (!isRecord(given) || !Array.isArray(given.nodes))
    throw new Error('graph must be an object with nodes and edges. Call get_automation_docs first.')
  // Needs the current graph, because that is where texts come from that the agent's version lacks.
  const graph = restoreHiddenTexts(normalizeAutomationGraph(given), known)
  // The input is unchecked here, so anything that isn't a list counts as empty, and entries
  // without an id are skipped. Such entries can't be reported as dropped.
  const idsOf = (list: unknown) =>
    (Array.isArray(list) ? list : []).flatMap(one => (isRecord(one) ? textOf(one.id) || [] : []))
  const missing = (list: unknown, kept: readonly { id: string }[]) =>
    idsOf(list).filter(id => !kept.some(one => one.id === id))
  return {
    graph,
    droppedNodeIds: missing(given.nodes, graph.nodes),
    droppedEdgeIds: missing(given.edges, graph.edges),
  }
}

/**
 * Returns null if the change needs no consent. That depends on the new graph, on whether an editor
 * is open and on `mayRun`, so the handler calls this again before it applies the graph.
 */
const askForGraph: NonNullable<ToolAction['describeConfirmation']> = (input, context) => {
  const { runner } = context
  const automation = findAutomation(runner, input)
  const { editors, graph: current } = currentGraph(context, input, automation.id)
  const { graph } = readGraph(input, current)
  const reason = reasonToAsk(automation, graph, editors.length > 0, context.mayRun)
  return reason
    ? ask(runner, input, automation, { title: `Change "${automation.name}"?`, summary: reason, graph })
    : null
}
/**
 * Takes only real booleans. The text "false" would otherwise count as true, and turn an automation
 * on.
 */
function requireFlag(input: Fields): boolean {
  if (typeof input.enabled !== 'boolean') throw new Error('enabled must be true or false.')
  return input.enabled
}
const askForEnabling = (input: Fields, { runner }: ClientToolContext) => {
  const enabled = requireFlag(input)
  const automation = findAutomation(runner, input)
  const { graph, name } = automation
  // Only a step from off to on is asked about, and only if the automation then starts by itself.
  // Turning it off, or on again while it is on, needs no question.
  if (!enabled || automation.enabled || !runsUnattended(graph)) return null
  return ask(runner, input, automation, {
    title: `Turn on "${name}"?`,
    summary: 'From then on it runs by itself, whether you are there or not.',
    graph,
  })
}
/**
 * Returns the node with which a run starts: the one named by the agent, or else the only manual
 * trigger.
 */
function findTrigger(automation: Automation, input: Fields): string {
  const wanted = textOf(input.trigger_node_id) || null
  const trigger = selectedOrSoleManualTrigger(automation.graph, wanted)
  // The result has to be the named trigger itself. If the agent names `t2` and gets `t1`, nothing
  // is run, as it would be something other than requested.
  if (trigger && (!wanted || trigger === wanted)) return trigger
  // Without a name, there are two ways to fail: no manual trigger at all, which is told here, or
  // several, for which the message below asks for a name.
  if (!wanted && !automation.graph.nodes.some(({ type }) => type === 'manualTrigger'))
    throw new Error(
      'This automation has no manual trigger. Add one, or name another trigger in trigger_node_id.',
    )
  throw new Error('trigger_node_id must name a trigger of this automation. Call get_automation to see them.')
}

/**
 * Shows where the agent is at work: the panel of automations if no context is named, otherwise the
 * context, together with its pane if it belongs to an editor.
 */
const inEditor: ToolAction['activityTargets'] = (input, context) => {
  const contextId = textOf(input.context_id)
  if (!contextId) return explorerPanel('automations')({}, context)
  const editor = context.appAiPrompt.resolveContext(contextId)
  const pane =
    editor?.kind === 'automationModify'
      ? [{ kind: 'pane' as const, tabId: editor.tabId, paneId: editor.paneId }]
      : []
  return [{ kind: 'context', contextId }, ...pane]
}
const inPanel = explorerPanel('automations')

export const automationTools = {
  create_automation: {
    activityTargets: targetActiveTab,
    async handler(input, { runner }) {
      const openIn = placementOf(input) === 'active_tab' ? 'activeTab' : 'dedicatedTab'
      const name = textOf(input.name) || undefined
      // A named project is looked up, and an unknown one should fail there rather than lead to the
      // active project.
      const created = textOf(input.project_id)
        ? await runner.createAutomation(findProject(runner, input).id, name, openIn)
        : await runner.createAutomationForActiveProject(openIn)
      if (!created)
        throw new Error('Could not create automation. Call list_projects to confirm a project is loaded.')
      const { id, projectId } = created
      return { created: { id, name: created.name, projectId } }
    },
  },
  modify_automation_graph: {
    activityTargets: inEditor,
    // Has a model change the graph by an instruction, and returns its errors to it for correction.
    // Nothing is written before the loop is through, so `draft` holds the intermediate results.
    async handler(input, context) {
      const { runner } = context
      const automation = findAutomation(runner, input)
      const { id: automationId } = automation
      const instruction = requireText(input, 'instruction')
      let prompt = instruction
      let errors = ''
      let suggestedRename: string | null = null
      // Kept unchanged for the comparison after the loop; `draft` moves on with each round.
      const before = currentGraph(context, input, automationId)
      let draft = before.graph
      // The graph is only saved once it has no errors. Otherwise, a half-finished change could remain.
      for (let iteration = 0; ; iteration++) {
        const changed = await modifyAutomationGraphWithAi({
          automationId,
          graph: draft,
          prompt,
          allowRename: true,
        })
        // Checked after each round, since nobody would learn of a change that is applied once the
        // agent has given up.
        if (!context.isWanted()) throw new Error('The agent does not wait for this any longer.')
        if (!changed) throw new Error('Automation graph modification did not produce a usable graph.')
        const { graph } = changed
        // The next round starts from this graph, so its prompt only has to deal with the remaining
        // errors.
        draft = graph
        // Later rounds only mend errors, so the name from the first one, which saw just the
        // instruction, is kept. It is reported to the agent and not applied here.
        if (iteration === 0) suggestedRename = changed.name
        const left = findGraphIssues(graph).filter(({ severity }) => severity === 'error')
        // Identifies errors by code and node, without their wording. With MAX_FIXES at 3, rounds
        // 0, 1 and 2 can ask for another one, which makes four calls of the model at most.
        const signature = JSON.stringify(left.map(({ code, nodeId }) => [code, nodeId]))
        // The agent may try again, unless it has left exactly the same errors as before.
        if (left.length && signature !== errors && iteration < MAX_FIXES) {
          errors = signature
          const list = left.map(({ message, nodeId }) => `- ${nodeId ?? 'graph'}: ${message}`).join('\n')
          prompt = `${instruction}\n\nThe graph does this already, but still has these errors. Mend only them:\n${list}`
          continue
        }
        // Changing the graph may have taken an agent minutes. Meanwhile, the person may have changed the graph or opened an
        // editor.
        const now = currentGraph(context, input, automationId)
        // Compares the graphs and not `updatedAt`, because edits in an open editor may not be
        // saved yet.
        if (!isSameGraph(now.graph, before.graph)) throw new Error(STALE)
        const reason = reasonToAsk(
          findAutomation(runner, input),
          graph,
          now.editors.length > 0,
          context.mayRun,
        )
        // This tool has no question of its own to ask. The finished graph is therefore handed back
        // in the error, so the agent can submit it where the person is asked, without repeating
        // the work.
        if (reason)
          throw new Error(
            `Not applied: ${reason} Use update_automation_graph with this graph, so the user can confirm it:\n${JSON.stringify(graph)}`,
          )
        await applyGraph(runner, now.editors, automationId, graph)
        // `autoFixIterations` is 0 if the first graph needed no correction.
        return {
          modified: {
            automationId,
            contextId: textOf(input.context_id) || null,
            autoFixIterations: iteration,
            suggestedRename,
          },
          graph,
        }
      }
    },
  },
  update_automation_graph: {
    activityTargets: inEditor,
    describeConfirmation: askForGraph,
    async handler(input, context) {
      const { confirmation, runner } = context
      const automation = findAutomation(runner, input)
      // Comes first, so that an outdated graph is refused before anything is worked out from it.
      checkVersion(context, input, automation)
      // No consent means that no question was needed earlier. The automation or its editors may
      // have changed since, so this is decided again.
      if (!confirmation && (await askForGraph(input, context))) throw new Error(CHANGED)
      // The graph is read after the wait above, so it includes what was edited during it.
      const { editors, graph: current } = currentGraph(context, input, automation.id)
      const { droppedEdgeIds, droppedNodeIds, graph } = readGraph(input, current)
      await applyGraph(runner, editors, automation.id, graph)
      // Tells the agent which of its nodes and edges weren't kept, and lists all issues found, not
      // only errors, so that it can correct them in another call.
      return {
        updated: {
          automationId: automation.id,
          appliedInEditor: editors.length > 0,
          droppedNodeIds,
          droppedEdgeIds,
          diagnostics: findGraphIssues(graph),
        },
      }
    },
  },
  set_automation_enabled: {
    activityTargets: inPanel,
    describeConfirmation: askForEnabling,
    async handler(input, context) {
      const { confirmation, runner } = context
      const enabled = requireFlag(input)
      const automation = findAutomation(runner, input)
      checkVersion(context, input, automation)
      // The automation may have been turned off or given another trigger after the first check, so
      // a call without consent is checked again.
      if (!confirmation && enabled && askForEnabling(input, context)) throw new Error(CHANGED)
      const { id: automationId, name } = automation
      await runner.setAutomationEnabled(automationId, enabled, { strict: true })
      return { updated: { automationId, name, enabled } }
    },
  },
  delete_automation: {
    activityTargets: inPanel,
    // Returns a question in any case, whatever the automation contains. The version in it keeps a
    // consent from applying to an automation that was changed afterwards.
    describeConfirmation(input, { runner }) {
      const automation = findAutomation(runner, input)
      return ask(runner, input, automation, {
        title: `Delete the automation "${automation.name}"?`,
        summary: 'It is deleted with its steps; it can be brought back for a moment afterwards.',
      })
    },
    async handler(input, context) {
      const automation = findAutomation(context.runner, input)
      checkVersion(context, input, automation)
      await context.runner.deleteAutomation(automation.id, { strict: true })
      // Uses the automation found before the deletion, as its name can't be looked up any more.
      return { deleted: { automationId: automation.id, name: automation.name } }
    },
  },
  rename_automation: {
    activityTargets: inPanel,
    async handler(input, { runner }) {
      const { id: automationId } = findAutomation(runner, input)
      const name = requireText(input, 'name')
      await runner.renameAutomation(automationId, name, { strict: true })
      return { renamed: { automationId, name } }
    },
  },
  fire_automation_trigger: {
    activityTargets: targetActiveTab,
    // Asks before each run, and puts the trigger into the precondition, so that the described
    // steps are those of this trigger.
    describeConfirmation(input, { runner }) {
      const automation = findAutomation(runner, input)
      const triggerNodeId = findTrigger(automation, input)
      const { graph, name } = automation
      return ask(runner, input, automation, {
        title: `Run "${name}"?`,
        summary: 'These steps are carried out now.',
        graph,
        triggerNodeId,
      })
    },
    async handler(input, context) {
      const { confirmation, runner } = context
      const automation = findAutomation(runner, input)
      checkVersion(context, input, automation)
      // Takes the trigger that the person has agreed to, and doesn't determine it again from the
      // input. This relies on the question above never being null; if it could be, there would be
      // no confirmation to read here.
      const triggerNodeId = confirmation!.precondition!.triggerNodeId as string
      await runner.fireAutomationTrigger(automation.id, triggerNodeId, { strict: true })
      return { fired: { automationId: automation.id, triggerNodeId } }
    },
  },
  write_automation_storage: {
    activityTargets: targetActiveTab,
    // The backend is asked first, and its question is put to the person even if `mayRun` is set.
    // Only if it has none does `mayRun` decide whether the general question below is needed.
    describeConfirmation: async (input, { mayRun }) => {
      const question = await invokeBackend('describe_automation_storage_write', { input })
      if (question) return withTechnicalInput(question, input)
      if (mayRun) return null
      // The input carries either a single value or a document, and the person sees whichever is
      // there.
      const value = formatToolValue(input.value ?? input.document) ?? 'None'
      return withTechnicalInput(
        {
          title: 'Store this for automations?',
          summary: 'Automations use what is stored, perhaps also in their commands.',
          details: [{ label: 'Value', value }],
        },
        input,
      )
    },
    // The precondition goes back to the backend, which can compare it with what is stored by now.
    // It is null if nobody was asked.
    handler: (input, { confirmation }) =>
      invokeBackend('run_automation_storage_write', {
        input,
        precondition: confirmation?.precondition ?? null,
      }),
  },
} satisfies Record<string, ToolAction>
